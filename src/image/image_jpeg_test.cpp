// needs: libjpeg-turbo-progs
#include "image/image_jpeg.h"

#include "image/image_testing.h"
#include "image/jpeg_kernels.h"

namespace {

std::string decode(const std::string& file) {
  return dovrik_test_decode(dovrik_image_jpeg_decode_memory, file);
}

// Compares `ours` with the end of `theirs`.
bool within(int limit, const std::string& ours, const std::string& theirs) {
  if (ours.size() < 100 || theirs.size() < ours.size() || theirs.size() > ours.size() + 16)
    return false;
  return std::equal(ours.rbegin(), ours.rend(), theirs.rbegin(),
                    [&](uint8_t a, uint8_t b) { return abs(a - b) <= limit; });
}

std::string run_kernels(const dovrik_jpeg_kernels_t& kernels) {
  const std::string noise = dovrik_test_pixels(64, 1, 3, 256);
  uint8_t planes[6][64];
  uint32_t reciprocals[64], block[64];
  int32_t coefficients[64];
  std::fill_n(reciprocals, 64, 65536 / 40);
  kernels.from_rgb(reinterpret_cast<const uint8_t*>(noise.data()), planes[0], planes[1], planes[2],
                   64);
  const uint64_t used = kernels.forward(planes[0], 8, reciprocals, coefficients);
  for (int k = 0; k < 64; k++) block[dovrik_jpeg_zigzag[k]] = coefficients[k] * 90;
  kernels.inverse(block, planes[0], 8);
  kernels.to_rgb(planes[0], planes[1], planes[2], reinterpret_cast<uint8_t*>(planes) + 192, 64);
  return std::string(reinterpret_cast<char*>(planes), sizeof planes) + std::to_string(used);
}

constexpr struct {
  const char *options, *refusal;
} variants[] = {
    {"-sample 1x1", ""},
    {"-sample 2x2", ""},
    {"-sample 3x1 -optimize", ""},
    {"-sample 1x1,2x2,1x1", ""},
    {"-grayscale -sample 2x2", ""},
    {"-rgb", ""},
    {"-progressive", "-1175 progressive"},
    {"-arithmetic", "-1171 arithmetic"},
    {"-quality 1 2>/dev/null", "-1171 extended"},
    {"-restart 1", "-1173 JPEG with restart markers"},
    {"-scans scans", "-1171 JPEG in several scans"},
};

}  // namespace

int test_image_jpeg() {
  dovrik_test_plan(std::size(variants) + 8);
  const std::string rgb = dovrik_test_pixels(37, 35, 3, 99);
  const bool peer = dovrik_test_has_peer("cjpeg");
  const auto with_peer = [&](const char* what, auto check) {
    peer ? dovrik_test_ok(check(), what) : dovrik_test_skip(what, "cjpeg is missing");
  };
  dovrik_test_write_file("./scans", "0; 1; 2;");
  for (const auto& v : variants)
    with_peer(v.options, [&] {
      const std::string file =
          dovrik_test_peer(std::string("cjpeg ") + v.options + " in", "P6 37 35 255\n" + rgb);
      return *v.refusal ? decode(file).starts_with(v.refusal)
                        : within(3, decode(file), dovrik_test_peer("djpeg -nosmooth in", file));
    });
  std::string file;
  for (const int channels : {1, 3}) {
    file = dovrik_test_encode(dovrik_image_jpeg_encode_memory,
                              dovrik_test_image(37, 35, channels, rgb), 101);
    const std::string pixels = rgb.substr(0, 37 * 35 * channels);
    dovrik_test_ok(within(4, decode(file), pixels), "the best quality comes back");
    with_peer("djpeg reads ours",
              [&] { return within(4, pixels, dovrik_test_peer("djpeg in", file)); });
  }
  dovrik_test_ok(decode(file.substr(0, file.size() - 9)).starts_with("-1173"), "cut data");
  dovrik_test_ok(decode(file.replace(file.find("\xff\xc4") + 5, 3, "\3\1\2")).starts_with("-1172"),
                 "an overfull code");
  dovrik_test_ok(dovrik_test_encode(dovrik_image_jpeg_encode_memory,
                                    dovrik_test_image(65536, 1, 1, rgb)) == "-22",
                 "too wide");
  dovrik_test_ok(run_kernels(dovrik_jpeg_kernels()) == run_kernels(dovrik_jpeg_kernels_portable),
                 "vector and portable kernels agree");
  return dovrik_test_done();
}

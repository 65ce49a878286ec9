/*
 * Keeps a growing array of trusted certificates and searches for a way from a leaf to one of them.
 * The search goes depth first: climb runs through the possible issuers of one certificate, step
 * judges one of them and climbs on from there, until a trusted issuer ends the way or no candidate
 * is left. Failures travel back as pointers to constant obstacles, with null for success. One
 * signature counter serves the whole search and so bounds its total work. A store has to be
 * initialised with an arena before certificates are added.
 */
#include "crypto/cert/x509_chain.h"

#include <algorithm>
#include <cerrno>
#include <span>
#include <string>

#include "platform/fileio.h"

namespace {

using cert_t = dovrik_x509_cert_t;

// The first bounds one way, the second all ways together. With 2 namesakes at each of 10 steps
// there would already be 1024 ways.
constexpr int max_steps = 10, max_signatures = 100;

// Obstacles are told apart by address, as climb does with `forged`, so each needs to remain a
// single object.
struct obstacle_t {
  int code;
  const char* text;
};

constexpr obstacle_t leaf_expired = {DOVRIK_ERR_CHAIN_EXPIRED,
                                     "leaf certificate expired or not yet valid"},
                     wrong_host = {DOVRIK_ERR_X509_HOSTNAME, "hostname mismatch"},
                     not_ca = {DOVRIK_ERR_CHAIN_NOT_CA,
                               "intermediate is not a CA (basicConstraints cA=false)"},
                     no_issuer = {DOVRIK_ERR_CHAIN_NO_ISSUER,
                                  "no issuer found (untrusted or incomplete chain)"},
                     forged = {DOVRIK_ERR_X509_SIGNATURE, "signature verification failed"},
                     issuer_expired = {DOVRIK_ERR_CHAIN_EXPIRED, "issuer certificate expired"},
                     too_deep = {DOVRIK_ERR_CHAIN_PATHLEN, "pathLenConstraint exceeded"},
                     too_long = {DOVRIK_ERR_CHAIN_TOO_LONG, "chain too long (possible loop)"},
                     critical = {DOVRIK_ERR_CHAIN_CRITICAL, "unsupported critical extension"};

// Its operations return null when they succeed.
struct search_t {
  // `below` counts the intermediates so far.
  const obstacle_t* climb(const cert_t* cert, int below) {
    // Applies to the leaf and to each intermediate climbed from. A trusted issuer ends the way in
    // step and never gets here.
    if (cert->unknown_critical) return &critical;
    const obstacle_t* first = nullptr;
    // Trusted certificates come first, so a way that can end here does so before any detour
    // through the offered ones.
    for (size_t i = 0; i < trusted.size() + offered.size(); i++) {
      const bool is_trusted = i < trusted.size();
      const cert_t* issuer = is_trusted ? &trusted[i] : offered[i - trusted.size()];
      if (!dovrik_x509_issuer_matches(cert, issuer)) continue;
      const obstacle_t* obstacle = step(cert, issuer, is_trusted, below);
      // Once the signatures are used up, too_long passes through every level unchanged. Otherwise
      // each level would go on with its remaining candidates.
      if (!obstacle || signatures > max_signatures) return obstacle;
      // A namesake with another key explains less than whatever is wrong with the true issuer.
      if (!first || first == &forged) first = obstacle;
    }
    return first ? first : &no_issuer;
  }

  const obstacle_t* step(const cert_t* cert, const cert_t* issuer, bool is_trusted, int below) {
    // Comes before the counter, so namesakes that are no CA use up no signatures.
    if (!is_trusted && (!issuer->bc_ca || issuer->no_cert_sign)) return &not_ca;
    if (++signatures > max_signatures) return &too_long;
    if (dovrik_x509_verify_signed_by(cert, issuer)) return &forged;
    if (dovrik_x509_check_validity(issuer, now)) return &issuer_expired;
    // The depth is written only on success and stays 0 otherwise. A leaf signed directly by a
    // trusted certificate has `below` 0 and depth 1.
    if (is_trusted) return depth = below + 1, nullptr;
    // Catches only a certificate that is its own issuer; longer loops run into the limits.
    if (issuer == cert) return &no_issuer;  // a root that the peer brought along
    // `below` leaves out this issuer: with a path length of 0 and one intermediate beneath it, 1 >
    // 0 is too deep.
    if (issuer->pathlen_present && below > issuer->pathlen) return &too_deep;
    // A ninth intermediate may still be climbed from, with `below` 9; a tenth is refused. The
    // depth is therefore at most 10.
    return below + 1 == max_steps ? &too_long : climb(issuer, below + 1);
  }

  std::span<const cert_t> trusted;
  std::span<const cert_t* const> offered;
  int64_t now;
  int signatures = 0, depth = 0;
};

// Capacity goes 4, 8, 16 and so on. The records can be copied because they point to their DER
// bytes and not into the array. On failure the store is unchanged.
bool make_room(dovrik_x509_store_t* store) {
  if (store->count < store->capacity) return true;
  const int capacity = std::max(4, 2 * store->capacity);
  cert_t* certs = dovrik_arena_array<cert_t>(store->arena, capacity);
  if (!certs) return false;
  std::copy_n(store->certs, store->count, certs);
  store->certs = certs, store->capacity = capacity;
  return true;
}

}  // namespace

void dovrik_x509_store_init(dovrik_x509_store_t* store, dovrik_arena_t* arena) {
  if (store) *store = {nullptr, 0, 0, arena};
}

int dovrik_x509_store_add_pem(dovrik_x509_store_t* store, const char* text) {
  if (!store || !store->arena || !text) return -1;
  constexpr std::string_view begin = "-----BEGIN ";
  const std::string_view all = text;
  const int before = store->count;
  // Block by block, so that one without its end can't swallow the next.
  for (size_t at = all.find(begin), next; at != all.npos; at = next) {
    next = all.find(begin, at + 1);
    if (!make_room(store)) return -1;
    // For the last block `next` is npos, and substr stops at the end of the text.
    const std::string block(all.substr(at, next - at));
    // Parsed straight into the first free slot. A failure leaves it half filled but beyond
    // `count`, and the next block overwrites it.
    const int rc = dovrik_x509_parse_pem(block.c_str(), store->arena, &store->certs[store->count]);
    // Certificates added before memory ran out stay in the store.
    if (rc == -ENOMEM) return -1;
    store->count += rc == 0;
  }
  return store->count - before;
}

int dovrik_x509_store_load_file(dovrik_x509_store_t* store, const char* path) {
  std::string text;
  if (!path || dovrik_fileio_read_text(path, 1 << 20, &text) || text.empty()) return -1;
  return dovrik_x509_store_add_pem(store, text.c_str());
}

int dovrik_x509_store_load_system(dovrik_x509_store_t* store) {
  if (!store) return -1;
  // The first file that yields a certificate wins. A missing file (-1) and one without
  // certificates (0) both lead on to the next path.
  for (const char* path :
       {"/etc/ssl/certs/ca-certificates.crt", "/etc/pki/tls/certs/ca-bundle.crt",
        "/etc/ssl/cert.pem", "/etc/ssl/certs/ca-bundle.crt", "/etc/pki/tls/cacert.pem"})
    if (const int added = dovrik_x509_store_load_file(store, path); added > 0) return added;
  return 0;
}

int dovrik_x509_issuer_matches(const cert_t* cert, const cert_t* candidate) {
  // The encoded bytes are compared, so the same name in another string type doesn't match. Null
  // entries among the intermediates end here as false.
  return cert && candidate && cert->issuer == candidate->subject;
}

int dovrik_x509_verify_chain(const cert_t* leaf, const cert_t* const* intermediates, int count,
                             const dovrik_x509_store_t* store, const char* host, int64_t now,
                             dovrik_x509_chain_result_t* result) {
  if (!leaf || !store || !result) return DOVRIK_ERR_CHAIN_ARG;
  search_t search = {{store->certs, size_t(store->count)},
                     {intermediates, size_t(intermediates ? std::max(count, 0) : 0)},
                     now};
  // The leaf's dates and host are judged before any signature is computed; a null host skips that
  // check.
  const obstacle_t* obstacle = dovrik_x509_check_validity(leaf, now) ? &leaf_expired
                               : host && dovrik_x509_check_hostname(leaf, host)
                                   ? &wrong_host
                                   : search.climb(leaf, 0);
  *result = {!obstacle, search.depth, obstacle ? obstacle->text : nullptr};
  return obstacle ? obstacle->code : 0;
}

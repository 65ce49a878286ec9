// packs/rehearsal.h — finds out before the user is asked whether a call can succeed.
#pragma once

#include "packs/pack_call.h"

// The arguments of the call with "dry_run" set. NULL when it must not be tried: the reason of a
// failure may quote files, and the model may not read all that the call touches.
const dovrik_json_t* dovrik_pack_rehearsal(const dovrik_pack_call_t& call);

// The precheck of a handler whose dry run fails where the call itself would.
template <int (*run)(const dovrik_pack_call_t&)>
int dovrik_pack_rehearse(const dovrik_pack_call_t& call) {
  const dovrik_json_t* args = dovrik_pack_rehearsal(call);
  return args ? run({args, call.arena, call.ctx, call.out_text}) : 0;
}

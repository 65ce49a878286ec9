// config/config_file.h — where the configuration lives, and how a record comes from it and gets
// back.
//
// The file is made for people too. A save rewrites one marked block at its top and keeps every
// other line: comments, permission rules, server lines and sections.
#pragma once

struct dovrik_config_t;
struct dovrik_config_key_t;

// DOVRIK_CONFIG_PATH, else ~/.config/dovrik/config. Never null, valid for the whole run. Without a
// HOME the file lies below /tmp, and counts only when no other user can have written it.
const char* dovrik_config_path();

// Fills the record from the defaults, the file (null: dovrik_config_path) and the project's
// settings. 0, -1010 when there is no file, -1011 when it can't be read; the record then holds the
// defaults. Rejected values are skipped.
int dovrik_config_load(const char* path, dovrik_config_t* config);

// The same from the file alone: what a record that will be saved starts from.
int dovrik_config_load_file(const char* path, dovrik_config_t* config);

// Rewrites the managed block of the file from a record of dovrik_config_load_file and keeps every
// other line. 0, -22 when a value holds a line break (reported on standard error), -1012, -1013,
// -1014; the file is unchanged then.
int dovrik_config_save(const char* path, const dovrik_config_t* config);

// Saves the value that one key has in `config`, whatever the other fields hold, as one step that
// loses no change of another running session. Results as for load and save.
int dovrik_run_config_save_key(const dovrik_config_key_t* key, const dovrik_config_t* config,
                               const char* path = nullptr);

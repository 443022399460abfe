/*
 * Sorts what is entered for a shell into settings to keep and rejections with a reason.
 * `validateSettings` checks the executable, then the folder, then the variables, and one bad value
 * does not cost the others. `sanitizeEnv` also works alone, for variables read back from a file.
 * The disk is only looked at here; nothing is created.
 */
import { accessSync, constants, type Stats, statSync } from 'node:fs';
import { dirname, isAbsolute, resolve } from 'node:path';
import type { KvSaveResult, KvSettingsReject, KvShellSettings } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { OWN_VARIABLE } from '../environment/index.ts';
import { hasSecretShape } from '../secrets/index.ts';

const MAX_VALUE = 1000;
const MAX_VARS = 20;

/**
 * Matches anywhere in a name and in any case, so `MONKEY` is refused as well, for its `KEY`.
 */
const SECRET_NAME = /token|secret|key|pass|credential|auth|cookie|session|bearer|private|signature|cert|jwt|otp/i;
/** These change what code a program loads, or have a setting of their own. */
const BLOCKED_NAMES = [
  /^(?:PATH|HOME|SHELL|USER|BASH_ENV|ENV|ZDOTDIR|PROMPT_COMMAND|IFS|NODE_PATH|BUN_OPTIONS)$/,
  /^(?:CLAUDECODE|CLAUDE_CONFIG_DIR|CODEX_HOME)$/,
  /^(?:PYTHON|PERL|RUBY|GIT_|SSH_|LD_|DYLD_|CODEX_.*SANDBOX)/,
  /_HEADERS?$/,
  OWN_VARIABLE,
];

/** A proxy may be given without a scheme. */
const BARE_LOGIN = /^[^\s/@:]+:[^\s/@]+@/;

export interface EnvReject {
  name: string;
  reason: KvSettingsReject['reason'];
}

const isOneLine = (value: unknown): value is string => typeof value === 'string' && !/[\0\r\n]/.test(value);

/**
 * What is no string, or has a line break, becomes '' and then counts as not given, without a
 * rejection.
 */
export const cleanPath = (value: unknown): string => (isOneLine(value) ? value.trim() : '');

/**
 * The first test that fails gives the reason. `invalid` comes first because the later tests need a
 * string. `SSH_AUTH_SOCK` is both secret and blocked, and is reported as `secret`.
 */
function refusalOf(name: string, value: unknown): EnvReject['reason'] | undefined {
  if (!/^[a-z_]\w{0,63}$/i.test(name) || !isOneLine(value) || value.length > MAX_VALUE) return 'invalid';
  if (SECRET_NAME.test(name)) return 'secret';
  if (BLOCKED_NAMES.some((blocked) => blocked.test(name.toUpperCase()))) return 'blocked';
  if (hasSecretShape(value) || BARE_LOGIN.test(value)) return 'secret_value';
}

export function sanitizeEnv(input: unknown): { env: Record<string, string>; rejected: EnvReject[] } {
  const accepted: [string, string][] = [];
  const rejected: EnvReject[] = [];
  for (const [name, value] of Object.entries(isRecord(input) ? input : {})) {
    // Refused variables take up no place. Once twenty are accepted, a further good one is
    // `too_many`, while a bad one keeps its own reason.
    const reason = refusalOf(name, value) ?? (accepted.length < MAX_VARS ? undefined : 'too_many');
    // A refused name may be of any length, so it is cut before it is reported.
    if (reason) rejected.push({ name: name.slice(0, 64), reason });
    else accepted.push([name, value as string]);
  }
  return { env: Object.fromEntries(accepted), rejected };
}

type PathProblem = 'invalid' | 'missing' | undefined;

export function checkBin(path: string, platform: string = process.platform): PathProblem {
  try {
    // `statSync` throws when nothing is there, which leads to `missing`, not `invalid`.
    if (!isAbsolute(path) || !statSync(path).isFile()) return 'invalid';
    // A file that may not be executed throws too and so counts as `missing`. Windows has no such
    // permission to ask for.
    if (platform !== 'win32') accessSync(path, constants.X_OK);
  } catch {
    return 'missing';
  }
}

function statOf(path: string): Stats | undefined {
  try {
    // Follows links, so one that leads nowhere gives undefined, as does a path that may not be
    // looked at.
    return statSync(path);
  } catch {
    return undefined;
  }
}

/** The folder may be a new one, but its parent must exist. */
export function checkDir(path: string): PathProblem {
  if (!isAbsolute(path)) return 'invalid';
  const found = statOf(path);
  if (found) return found.isDirectory() ? undefined : 'invalid';
  // With only `/h` there, `/h/a` passes and `/h/a/b` is `missing`.
  return statOf(dirname(path))?.isDirectory() ? undefined : 'missing';
}

/** Without the members that are empty. */
export const settingsOf = (bin: string, configDir: string, env: Record<string, string>): KvShellSettings => ({
  ...(bin && { bin }),
  ...(configDir && { configDir }),
  ...(Object.keys(env).length > 0 && { env }),
});

/** Keeps what passes and lists what does not. A folder counts only for a shell with a `configEnv`. */
export function validateSettings(
  input: KvShellSettings,
  { configEnv, platform }: { configEnv?: string; platform?: string } = {},
): KvSaveResult {
  // Filled in the order bin, configDir, env. `makeConfigDir` counts on this when it inserts a
  // rejection of its own.
  const rejected: KvSettingsReject[] = [];
  function checked(field: 'bin' | 'configDir', check: (path: string) => PathProblem): string {
    const path = cleanPath(input[field]);
    const reason = path && check(path);
    if (reason) rejected.push({ field, reason });
    return reason ? '' : path;
  }
  const bin = checked('bin', (path) => checkBin(path, platform));
  // Without a `configEnv` the folder is dropped and not reported. Below, an empty one must not
  // reach `resolve`, which would turn it into the working directory.
  const folder = configEnv ? checked('configDir', checkDir) : '';
  const variables = sanitizeEnv(input.env);
  return {
    settings: settingsOf(bin, folder && resolve(folder), variables.env),
    rejected: [...rejected, ...variables.rejected.map((reject) => ({ field: 'env' as const, ...reject }))],
  };
}

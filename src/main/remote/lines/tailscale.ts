/*
 * Turns the output of the `tailscale` command line into the small records the rest of the
 * application uses, and switches one HTTPS route to a local port on or off. `tsInfo` reads the
 * status first and, when HTTPS is possible, the serve configuration; `parseStatus` and
 * `parseServe` reduce each to a tagged result. `tsServe` begins with `tsInfo`, so it decides on a
 * state just read, and hands a failed command's text to `classifyFailure`. A failing command still
 * resolves in `run`, so callers must look at `code` and `timedOut`. No state is kept between
 * calls.
 */
import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { TsInfo, TsSetResult } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';

// The user's own tailnet as a road to this computer. Only its command line is run, to read its state and to add or
// remove one route; what it prints may hold keys, so none of that is shown or logged.

const LOGIN_HOST = 'login.tailscale.com';
/**
 * The slash straight after the host refuses a longer host name that merely begins the same. Both
 * anchors make the whole text count, so one space or quote anywhere fails it.
 */
const TS_HOST = /^https:\/\/login\.tailscale\.com\/[\w\-./?=&%#]*$/;
export const TS_ADMIN_DNS = `https://${LOGIN_HOST}/admin/dns`;
export const TS_DOWNLOAD = 'https://tailscale.com/download';

const READ_MS = 5000;
/**
 * A change may sit waiting until the user allows something in the browser. When this time is up
 * the process is killed, and what it printed so far is still searched for a link.
 */
const CHANGE_MS = 20_000;

export const isTailscalePage = (url: unknown): url is string => typeof url === 'string' && TS_HOST.test(url);

interface CommandResult {
  /** None when the process did not end by itself. */
  code?: number;
  out: string;
  err: string;
  timedOut: boolean;
}

/**
 * The early returns of `tsInfo` spread this, so `url`, `serve` and `conflict` stay null unless the
 * state is ready. Unchanged, it is the answer for a computer without the program.
 */
const BLANK: TsInfo = { state: 'missing', url: null, https: false, serve: null, conflict: null, error: null };

/** The path of the command line, or null when there is none. */
export function findCli(
  environment: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  exists: (path: string) => boolean = existsSync,
): string | null {
  // A replacement is final: when nothing exists at its path the result is null and the usual
  // places are not tried. One made of spaces counts as not set.
  const replacement = environment.KQ_TAILSCALE_BIN?.trim();
  if (replacement) return exists(replacement) ? replacement : null;
  const name = platform === 'win32' ? 'tailscale.exe' : 'tailscale';
  const fixed: Partial<Record<NodeJS.Platform, string[]>> = {
    darwin: [
      '/usr/local/bin/tailscale',
      '/opt/homebrew/bin/tailscale',
      '/Applications/Tailscale.app/Contents/MacOS/Tailscale',
    ],
    win32: [
      environment.ProgramFiles ?? 'C:\\Program Files',
      environment['ProgramFiles(x86)'] ?? 'C:\\Program Files (x86)',
    ].map((folder) => join(folder, 'Tailscale', name)),
  };
  const places = fixed[platform] ?? ['/usr/bin/tailscale', '/usr/local/bin/tailscale'];
  // Empty entries are dropped, because joining one with the name would give a bare file name that
  // is looked up in the current folder.
  const onPath = (environment.PATH ?? '').split(delimiter).filter(Boolean);
  // The fixed places stand before those from PATH, and the first that exists wins.
  return [...places, ...onPath.map((folder) => join(folder, name))].find(exists) ?? null;
}

/** Brings up the program with which the user signs in. */
export function openTailscaleApp(cli: string | null): void {
  // Without a listener, the `error` event of a program that cannot be started would be thrown.
  // `unref` lets the application quit while the child still runs.
  const started = (child: ChildProcess) => child.on('error', (error) => console.error('[remote]', error)).unref();
  if (process.platform === 'darwin') started(spawn('open', ['-a', 'Tailscale'], { stdio: 'ignore' }));
  if (process.platform === 'win32' && cli)
    started(spawn(cli.replace(/tailscale\.exe$/i, 'tailscale-ipn.exe'), { stdio: 'ignore', detached: true }));
}

/**
 * Resolves also when the command fails, with whatever both streams held by then.
 */
function run(program: string, args: string[], ms: number): Promise<CommandResult> {
  const options = { timeout: ms, maxBuffer: 2 * 1024 * 1024, windowsHide: true };
  return new Promise((resolve) => {
    const child = execFile(program, args, options, (error, out, err) => {
      if (!error) return resolve({ code: 0, out, err, timedOut: false });
      // The code is a number when the process exited by itself. It is a string such as ENOENT when
      // it could not be started, and null after a signal; then `code` is left out, so a test for 0
      // fails.
      const { code } = error;
      resolve({ ...(typeof code === 'number' && { code }), out, err, timedOut: error.killed === true });
    });
    // It would wait here for somebody to allow certificates.
    child.stdin?.end();
  });
}

/**
 * Undefined marks unreadable text. JSON itself can give null but not undefined, so the two stay
 * distinct.
 */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export type TsStatus =
  | { kind: 'login'; backend: string }
  | { kind: 'ready'; dns: string; https: boolean; ips: string[] }
  | { kind: 'error'; error: string };

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];

export function parseStatus(status: unknown): TsStatus {
  if (!isRecord(status)) return { kind: 'error', error: 'bad status' };
  const backend = String(status.BackendState || 'NoState');
  // Every state but Running ends here, a stopped service as well as a missing sign-in.
  if (backend !== 'Running') return { kind: 'login', backend };
  const self = isRecord(status.Self) ? status.Self : {};
  // The name comes with the closing dot of a full DNS name. "pc.example." becomes "pc.example",
  // the form that `CertDomains` and the serve keys are compared with.
  const dns = String(self.DNSName ?? '').replace(/\.$/, '');
  // Capabilities may stand in a list or as the keys of a map; a hit in either is enough.
  const capabilities = [...texts(self.Capabilities), ...Object.keys(isRecord(self.CapMap) ? self.CapMap : {})];
  const certified = texts(status.CertDomains).includes(dns);
  const offered = capabilities.some((name) => name === 'https' || name.endsWith('/cap/https'));
  const own = texts(self.TailscaleIPs);
  const ips = own.length > 0 ? own : texts(status.TailscaleIPs);
  return { kind: 'ready', dns, https: dns !== '' && (certified || offered), ips };
}

/**
 * `only` tells whether our handler is the single one on the port, which decides how `tsServe`
 * removes it.
 */
export type ServeView =
  { kind: 'off' } | { kind: 'ours'; only: boolean } | { kind: 'conflict'; why: 'other' | 'funnel' };

/** What stands on port 443 of this computer's name in the tailnet. */
export function parseServe(config: unknown, host: string, port: number): ServeView {
  if (!isRecord(config)) return { kind: 'off' };
  const key = `${host}:443`;
  const part = (name: string) => (isRecord(config[name]) ? config[name] : {});
  // Comes before the look at the target, so that even a route to our own port is a conflict while
  // it is open to the public internet.
  if (part('AllowFunnel')[key] === true) return { kind: 'conflict', why: 'funnel' };
  const web = part('Web');
  const tcp = part('TCP')['443'];
  // Nothing stands under this name and port 443 has no TCP entry. A web entry for another name on
  // 443 still counts as a conflict.
  if (!web[key] && !tcp)
    return Object.keys(web).some((name) => name.endsWith(':443'))
      ? { kind: 'conflict', why: 'other' }
      : { kind: 'off' };
  const site = web[key];
  if (!isRecord(site) || !isRecord(tcp) || tcp.HTTPS !== true) return { kind: 'conflict', why: 'other' };
  const handlers = isRecord(site.Handlers) ? site.Handlers : {};
  const root = handlers['/'];
  const target = isRecord(root) ? String(root.Proxy ?? '').replace(/\/+$/, '') : '';
  const isOurs = [`http://127.0.0.1:${port}`, `http://localhost:${port}`, `127.0.0.1:${port}`, `localhost:${port}`];
  if (!isOurs.includes(target)) return { kind: 'conflict', why: 'other' };
  return { kind: 'ours', only: Object.keys(handlers).length === 1 };
}

/**
 * The order of the tests matters, since one message can fit several. "permission denied, try sudo
 * tailscale up" gives `permission`, although "tailscale up" alone would give `login`.
 */
export function classifyFailure(text: string, timedOut: boolean): Extract<TsSetResult, { ok: false }> {
  const link = /https:\/\/login\.tailscale\.com[^\s"'<>]*/.exec(text)?.[0];
  const needsHttps = /serve is not enabled|enable HTTPS|f\/serve|HTTPS.{0,40}?(?:not|isn['’]t).{0,20}?enabled/is;
  // A timeout with a link printed means that the command was waiting for the user to open it. The
  // link is passed on just when it also meets the stricter pattern.
  if (needsHttps.test(text) || (timedOut && link))
    return { ok: false, code: 'https-off', ...(isTailscalePage(link) && { url: link }) };
  if (/access denied|permission denied|operator|must be root|sudo/i.test(text))
    return { ok: false, code: 'permission' };
  if (/logged out|not logged in|NeedsLogin|tailscale up/i.test(text)) return { ok: false, code: 'login' };
  if (/already|conflict|in use|existing/i.test(text)) return { ok: false, code: 'conflict' };
  return { ok: false, code: timedOut ? 'timeout' : 'failed' };
}

async function serveView(program: string, host: string, port: number): Promise<ServeView> {
  const { out } = await run(program, ['serve', 'status', '--json'], READ_MS);
  return parseServe(parsed(out.trim() || '{}'), host, port);
}

/** Reads the state, and changes nothing. */
export async function tsInfo(port: number, program: string | null = findCli()): Promise<TsInfo> {
  if (!program) return BLANK;
  const { out, err, timedOut } = await run(program, ['status', '--json'], READ_MS);
  if (timedOut) return { ...BLANK, state: 'error', error: 'timeout' };
  const json = parsed(out);
  // Without a running service the command may print plain words in place of JSON, on either
  // stream, so both are searched.
  if (json === undefined) {
    const isOut = /logged out|NeedsLogin|stopped|not running/i.test(`${out}\n${err}`);
    return isOut ? { ...BLANK, state: 'login' } : { ...BLANK, state: 'error', error: 'bad status' };
  }
  const status = parseStatus(json);
  if (status.kind === 'login') return { ...BLANK, state: 'login' };
  if (status.kind === 'error') return { ...BLANK, state: 'error', error: status.error };
  const { dns, https } = status;
  // Null means that the configuration was not asked for, which differs from `off`, where it was
  // read and port 443 was free.
  const view = https ? await serveView(program, dns, port) : null;
  return {
    ...BLANK,
    state: 'ready',
    url: dns ? `https://${dns}` : null,
    https,
    serve: view?.kind ?? null,
    conflict: view?.kind === 'conflict' ? view.why : null,
  };
}

/** Adds or removes our route, and touches no other. */
export async function tsServe(on: boolean, port: number, program: string | null = findCli()): Promise<TsSetResult> {
  const info = await tsInfo(port, program);
  if (!program || info.state === 'missing') return { ok: false, code: 'missing' };
  if (info.state !== 'ready') return { ok: false, code: info.state === 'login' ? 'login' : 'failed' };
  const change = async (...args: string[]): Promise<TsSetResult> => {
    const { code, out, err, timedOut } = await run(program, ['serve', ...args], CHANGE_MS);
    return code === 0 && !timedOut ? { ok: true } : classifyFailure(`${out}\n${err}`, timedOut);
  };
  if (!on) {
    // Switching off what is not ours succeeds without a command, so repeated calls are harmless
    // and foreign routes stay.
    if (info.serve !== 'ours' || !info.url) return { ok: true };
    // Read again because `TsInfo` does not carry `only`, and the route may have changed since.
    const view = await serveView(program, new URL(info.url).hostname, port);
    if (view.kind !== 'ours') return { ok: true };
    // Handlers on other paths must survive, so the whole port is closed only when ours is alone on
    // it.
    return view.only ? change('--https=443', 'off') : change('--https=443', '--set-path=/', 'off');
  }
  if (!info.https) return { ok: false, code: 'https-off', url: TS_ADMIN_DNS };
  if (info.serve === 'ours') return { ok: true };
  if (info.serve === 'conflict') return { ok: false, code: 'conflict' };
  // With `--bg` the route outlives the command; in the foreground it would run until the timeout
  // killed it.
  return change('--bg', '--https=443', `http://127.0.0.1:${port}`);
}

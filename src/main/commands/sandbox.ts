/*
 * Builds the command lines and rules with which macOS's `sandbox-exec` limits where a command
 * writes and, when the network is off, what it connects to. The stored settings say whether that
 * applies. The rule text is put together from the project, its git folder, temporary and cache
 * folders, and the application's secrets, then goes in front of the command as arguments. Once a
 * command has printed an error, its output can be matched for signs of a block.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { SandboxSettings, SandboxStatus } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { getFolder } from '@lumivane/runtime';
import { loadConfig, saveConfig } from '../config/index.ts';
import { botDirs, realOf } from '../workspace/index.ts';

const SANDBOX_EXEC = '/usr/bin/sandbox-exec';
const RULES_KEY = 'rules-key.bin';

/** Below the home folder. */
const caches = [
  ...['Library/Caches', '.cache', '.npm', '.pnpm-store', 'Library/pnpm', '.bun/install/cache', '.yarn'],
  ...['.cargo/registry', '.cargo/git', '.gradle', '.m2', 'go/pkg/mod', 'Library/Developer/Xcode/DerivedData', '.deno'],
];
/**
 * Writes are denied by default, so without these even `> /dev/null` would fail.
 */
const devices =
  '(literal "/dev/null") (literal "/dev/zero") (literal "/dev/dtracehelper") (literal "/dev/ptmx") (regex #"^/dev/tty") (regex #"^/dev/fd/")';

export const sandboxSupported = (): boolean => process.platform === 'darwin' && existsSync(SANDBOX_EXEC);

/**
 * Both switches count as on until `false` is stored. Where the sandbox is not supported, `on` is
 * false whatever the file says.
 */
export function sandboxSettings(): SandboxStatus {
  const stored = loadConfig().vibeSandbox as Partial<SandboxSettings> | undefined;
  const supported = sandboxSupported();
  return { supported, on: supported && stored?.on !== false, net: stored?.net !== false };
}

export function setSandboxSettings({ on, net }: Partial<SandboxSettings>): void {
  const config = loadConfig();
  // Drops what the caller left out. An undefined `on` would otherwise replace a stored `false`,
  // and the sandbox would read as on again.
  const change = Object.fromEntries(Object.entries({ on, net }).filter(([, value]) => typeof value === 'boolean'));
  saveConfig({ ...config, vibeSandbox: { ...(config.vibeSandbox as object), ...change } });
}

const gitFolders = new Map<string, string[]>();

/** Commits write there, also when the project is only a part of its repository. */
function gitFolderOf(root: string): string[] {
  if (!gitFolders.has(root)) {
    try {
      const answer = execFileSync('git', ['-C', root, 'rev-parse', '--git-common-dir'], {
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'ignore'],
        timeout: 3000,
      });
      // Git may answer relative to `root`: for `/a/b`, `../.git` becomes `/a/.git`. An absolute
      // answer stays as it is.
      gitFolders.set(root, [realOf(resolve(root, answer.trim()))]);
    } catch {
      // Without git, outside a repository or after three seconds, the profile simply gets no
      // further folder. This is remembered too, so git is not asked again for this root.
      gitFolders.set(root, []);
    }
  }
  return gitFolders.get(root) ?? [];
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/**
 * A quote or backslash in a path would end or change the string in the rules, so `a"b` is written
 * `a\"b`.
 */
const subpaths = (paths: string[]) => paths.map((path) => `(subpath "${path.replace(/[\\"]/g, '\\$&')}")`).join(' ');

/** The application's own logins, keys and cookies. */
function secrets(): string {
  const data = realOf(getFolder('userData'));
  const names = new Set([
    ...['credentials.bin', 'Cookies', 'Cookies-journal', 'chrome-login', 'partitions', `bots/${RULES_KEY}`],
    ...namesIn(join(data, 'bots')).flatMap((name) => (name.startsWith(RULES_KEY) ? [`bots/${name}`] : [])),
    ...namesIn(data).filter((name) => /^cloud-.*-token\.bin$/.test(name)),
  ]);
  // The list above knows only files that exist now. This pattern has no end anchor, so it also
  // covers a file made later whose name merely begins with the key's.
  const laterKeys = `^${`${data}/bots/${RULES_KEY}`.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')}`;
  const listed = subpaths([...names].map((name) => join(data, name)));
  return laterKeys.includes('"') ? listed : `${listed} (regex #"${laterKeys}")`;
}

/** The rules for `sandbox-exec`, in which a later line wins over an earlier one. */
export function sandboxProfile(root: string, net: boolean, readOnly: string[] = [], writable: string[] = []): string {
  const project = realOf(root);
  const allowed = [
    project,
    ...gitFolderOf(project),
    realOf(tmpdir()),
    '/private/tmp',
    '/private/var/folders',
    ...caches.map((cache) => join(homedir(), cache)),
    ...writable,
  ];
  // The denial comes first, so that the two exceptions after it win: local servers and Unix
  // sockets stay reachable.
  const localOnly = [
    '(deny network-outbound)',
    '(allow network-outbound (remote ip "localhost:*"))',
    '(allow network-outbound (remote unix-socket))',
  ];
  // The order matters. Writing is closed, then opened for the listed folders, then closed again
  // for `readOnly`, which therefore holds even inside the project.
  return [
    '(version 1)',
    '(allow default)',
    '(deny file-write*)',
    `(allow file-write* ${subpaths(allowed)} ${devices})`,
    ...(readOnly.length > 0 ? [`(deny file-write* ${subpaths(readOnly)})`] : []),
    `(deny file-read* ${secrets()})`,
    ...(net ? [] : localOnly),
  ].join('\n');
}

/** A program with its arguments, inside the sandbox when that is on. */
export const sandboxed = (line: string[], root: string, sandbox?: SandboxSettings, writable?: string[]): string[] =>
  sandbox?.on ? [SANDBOX_EXEC, '-p', sandboxProfile(root, sandbox.net, botDirs(), writable), ...line] : line;

/** The program that runs a command line, and its arguments. */
export function shellArgs(
  shell: string,
  command: string,
  root: string,
  sandbox?: SandboxSettings,
  profile?: string,
): [string, string[]] {
  // A ready profile takes precedence over the user's settings. With neither, `ls` gives `/bin/zsh`
  // and `-c ls`; with rules, `sandbox-exec` becomes the program and the shell moves into its
  // arguments.
  const line = [shell, '-c', command];
  const [program, ...args] = profile ? [SANDBOX_EXEC, '-p', profile, ...line] : sandboxed(line, root, sandbox);
  return [program!, args];
}

const looksBlocked =
  /operation not permitted|read-only file system|not permitted to|could not resolve host|network is unreachable|failed to connect/i;

/** Tells the model when an error may be the sandbox's doing. */
export function sandboxHint(output: string, sandbox?: SandboxSettings): string {
  // Wording is all there is to go by, so the hint says only that the sandbox may be the cause.
  if (!sandbox?.on || !looksBlocked.test(output)) return '';
  const net = sandbox.net ? '' : mt('，也不能联网', ', and cannot use the network');
  return mt(
    `\n\n（命令在沙箱里跑：只能写项目文件夹、临时目录和常见缓存目录${net}。上面的报错可能是被沙箱拦住了；确实需要的话，带 disable_sandbox: true 重新运行，会先问用户。）`,
    `\n\n(Commands run in a sandbox: they can only write to the project folder, temporary folders and common cache folders${net}. The error above may come from the sandbox; if it is really needed, run it again with disable_sandbox: true, which asks the user first.)`,
  );
}

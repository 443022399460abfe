// What a one-click update runs: a program and the catalog's arguments, never a command line.
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, isAbsolute, join } from 'node:path';
import type { InstallMethod, KvrUpdateFallback, ShellId } from '@lumivane/core/channels';
import { parseJson } from '@lumivane/core/formats';
import { cmpVersion, type OneClickSpec, parseVersion, type ShellMeta } from '../catalog/index.ts';
import { isExecutable, realPath } from '../detection/index.ts';
import { shellEnv } from '../environment/index.ts';
import { runProgram } from '../queries/index.ts';
import { installMethod } from './methods.ts';

export interface Plan extends Pick<OneClickSpec, 'tool' | 'args' | 'latest' | 'needsSub'> {
  id: ShellId;
  method: InstallMethod;
  bin: string;
  /** In front of the PATH, so that an npm finds the Node of its own prefix. */
  pathAdd: string[];
  /** The command as the user sees it. */
  display: string;
  /** The package that npm will replace, where its place is known. */
  folder?: string;
}

export type Planned = { ok: true; plan: Plan } | { ok: false; reason: KvrUpdateFallback['reason'] };

export interface PlanOpts {
  /** Where programs are looked for. */
  dirs: string[];
  home?: string;
  platform?: string;
}

interface QueryOpts {
  env: NodeJS.ProcessEnv;
  run?: typeof runProgram;
  timeout?: number;
}

/** `before` and `after` go around the catalog's arguments. */
interface Program {
  bin?: string;
  before?: string[];
  after?: string[];
  prefix?: string;
}

const inDirs = (name: string, dirs: string[]) => dirs.filter(isAbsolute).map((dir) => join(dir, name));

/** The npm that updates the very copy at `shellPath`. */
function findNpm({ dirs, platform = process.platform }: PlanOpts, shellPath = ''): Program {
  if (platform === 'win32') {
    // Its launcher there is a script, which only a command shell could start.
    const bin = inDirs('node.exe', dirs).find(existsSync);
    const script = bin && join(dirname(bin), 'node_modules', 'npm', 'bin', 'npm-cli.js');
    return script && existsSync(script) ? { bin, before: [script] } : {};
  }
  const bin = inDirs('npm', dirs).find(isExecutable);
  if (shellPath.includes('/.volta/')) return { bin };
  const prefixEnd = shellPath.indexOf('/lib/node_modules/');
  // Any other `node_modules` belongs to pnpm or yarn.
  if (prefixEnd <= 0) return shellPath.includes('/node_modules/') ? {} : { bin };
  const prefix = shellPath.slice(0, prefixEnd);
  const own = join(prefix, 'bin', 'npm');
  return isExecutable(own) ? { bin: own, prefix } : { bin, prefix, after: ['--prefix', prefix] };
}

function findProgram(tool: Plan['tool'], path: string, real: string, options: PlanOpts): Program {
  if (tool === 'npm') return findNpm(options, real);
  const { dirs, home = homedir(), platform = process.platform } = options;
  const brews = ['/opt/homebrew/bin', '/usr/local/bin'];
  if (real.toLowerCase().startsWith('/usr/local/')) brews.reverse();
  const candidates = {
    brew: inDirs('brew', [...brews, '/home/linuxbrew/.linuxbrew/bin', ...dirs]),
    bun: inDirs(platform === 'win32' ? 'bun.exe' : 'bun', [join(home, '.bun', 'bin'), ...dirs]),
    self: [path],
  };
  return { bin: candidates[tool].find(isExecutable) };
}

/** Starts no process. */
export function planUpdate(
  meta: Pick<ShellMeta, 'id' | 'oneClick'> | undefined,
  path: string | undefined,
  options: PlanOpts,
): Planned {
  if (!meta || !path) return { ok: false, reason: 'method' };
  const real = realPath(path);
  const method = installMethod(real);
  const spec = meta.oneClick?.[method];
  if (!spec) return { ok: false, reason: 'method' };
  const { tool, name = meta.id, latest, needsSub } = spec;
  const { bin, before = [], after = [], prefix } = findProgram(tool, path, real, options);
  if (!bin) return { ok: false, reason: 'tool' };
  const isCask = tool === 'brew' && real.toLowerCase().includes('/caskroom/');
  const shown = [...(isCask ? spec.args.toSpliced(1, 0, '--cask') : spec.args), ...after];
  const display = [tool === 'self' ? name : tool, ...shown].join(' ');
  const args = [...before, ...shown];
  const folder = prefix && latest && 'npm' in latest ? join(prefix, 'lib', 'node_modules', latest.npm) : undefined;
  return {
    ok: true,
    plan: { id: meta.id, method, tool, bin, args, pathAdd: [dirname(bin)], latest, needsSub, display, folder },
  };
}

/** Whether the program knows its subcommand. An old one would send the word to its model as a prompt. */
export async function verifyPlan({ bin, needsSub }: Plan, options: QueryOpts): Promise<boolean> {
  if (!needsSub) return true;
  const { env, run = runProgram, timeout = 8000 } = options;
  const { stdout, stderr } = await run(bin, ['--help'], { env, timeout, cwd: homedir(), maxOutput: 2 ** 20 });
  return new RegExp(`^[ \\t]+${needsSub}(?![\\w-])`, 'm').test(`${stdout}\n${stderr}`);
}

interface BrewInfo {
  casks?: { version?: unknown }[];
  formulae?: { versions?: { stable?: unknown } }[];
}

/** Nothing on any failure. Only the package's name leaves the computer. */
export async function latestVersion(plan: Plan, options: PlanOpts & QueryOpts): Promise<string | undefined> {
  const { latest, tool, args } = plan;
  const { run = runProgram, timeout = 15_000 } = options;
  async function ask(bin: string, query: string[], env: NodeJS.ProcessEnv) {
    const { ok, stdout } = await run(bin, query, { env, timeout, cwd: homedir(), maxOutput: 4 * 2 ** 20 });
    return ok ? stdout : '';
  }
  if (!latest) return undefined;
  if ('npm' in latest) {
    const { bin, before = [] } =
      tool === 'npm' ? { bin: plan.bin, before: args.slice(0, args.indexOf('install')) } : findNpm(options);
    const env = shellEnv(options.env, plan.pathAdd.join(delimiter));
    return bin && parseVersion(await ask(bin, [...before, 'view', latest.npm, 'version'], env));
  }
  if (tool !== 'brew') return undefined;
  const isCask = args.includes('--cask');
  const env = { ...options.env, HOMEBREW_NO_AUTO_UPDATE: '1', HOMEBREW_NO_ENV_HINTS: '1' };
  const output = await ask(plan.bin, ['info', '--json=v2', ...(isCask ? ['--cask'] : []), latest.brew], env);
  const info = parseJson(output) as BrewInfo | undefined;
  return parseVersion(String(isCask ? info?.casks?.[0]?.version : info?.formulae?.[0]?.versions?.stable));
}

/** Nothing when either is unknown. */
export function isNewer(latest = '', current = ''): boolean | undefined {
  const [a, b] = [parseVersion(latest), parseVersion(current)];
  return a && b ? cmpVersion(a, b) > 0 : undefined;
}

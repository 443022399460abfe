import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { declaredSchema } from '@lumivane/ai/tool-schema';
import { getLang } from '@lumivane/core/i18n';
import { getFolder, NO_PROGRAMS_FROM_FOLDER, windowsProgram } from '@lumivane/runtime';
import { commandEnvironment, commandShell, learnUserPath, sandboxed, sandboxSettings } from '../commands/index.ts';
import type { ChatModel } from '../models/index.ts';
import { realOf } from '../workspace/index.ts';
import { offerSubagents, writeChanged, writeCompaction, writeModel } from './agent-folder.ts';
import type { Auth } from './credentials.ts';
import { enabled, extensionPaths } from './extensions.ts';
import type { Command } from './process.ts';
import { agentPackage, cli, root } from './runtime.ts';
import { continueIn, sessionFolder } from './session-files.ts';

/** Reruvovid on Pi: which of Pi's tools are on, and the extensions of the profile. */
export interface PiBare {
  tools: [name: string, on: boolean][];
  extensions: string[];
  paths: string[];
}

/** A tool of the application. Pi gets its declaration, and each call comes back through the bridge. */
export interface PiTool {
  name: string;
  label: string;
  description: string;
  parameters: object;
  /** A sequential one is never called beside others. */
  executionMode?: 'sequential' | 'parallel';
  /** For a tool that checks its arguments itself: Pi checks these in their place, and passes them on untouched. */
  placeholders?: object;
  run(args: unknown, signal: AbortSignal): Promise<unknown[]>;
}

/** Keeps a Pi that works for a bot apart: folders of its own, the bot's environment and sandbox, no extensions. */
export interface Box {
  agent: string;
  session: string;
  env: Record<string, string | undefined>;
  /** The sandbox's command up to the program that it runs, for the port of the model's proxy. */
  enter(port: number): string[];
}

/** All that Pi takes at its start and never again. */
export interface LaunchOptions {
  sid: string;
  cwd: string;
  model: ChatModel;
  auth: Auth;
  system: string;
  tools: PiTool[];
  bare?: PiBare;
  /** The user's cap, where it is below the model's own window. */
  window?: number;
  tiered?: boolean;
  box?: Box;
}

const ENV_KEEP = ['PATH', 'LANG', 'LC_ALL', 'TMPDIR', 'SHELL', 'USER', 'TERM'];
const ENV_KEEP_WIN = [
  ...['SystemRoot', 'SystemDrive', 'windir', 'ComSpec', 'PATHEXT', 'TEMP', 'TMP', 'USERPROFILE', 'USERNAME'],
  ...['HOMEDRIVE', 'HOMEPATH', 'APPDATA', 'LOCALAPPDATA', 'ProgramData', 'ProgramFiles', 'ProgramFiles(x86)'],
  ...Object.keys(NO_PROGRAMS_FROM_FOLDER),
  ...['ProgramW6432', 'PROCESSOR_ARCHITECTURE', 'NUMBER_OF_PROCESSORS'],
];
const TIERED_BUILD = fileURLToPath(new URL('../../../dist/pi-tiered.js', import.meta.url));
const isWindows = process.platform === 'win32';

export const agentFolder = (): string => join(getFolder('userData'), 'pi-agent');

const declarations = (tools: PiTool[]) =>
  tools.map(({ run: _, ...tool }) => ({ ...tool, parameters: declaredSchema(tool.parameters) }));

/** A turn whose signature differs from the running Pi's gets a new one. */
export const procSig = ({ cwd, model, auth, system, bare, window, tiered, tools }: LaunchOptions): string =>
  JSON.stringify([cwd, model.provider, model.id, auth, system, bare, window, Boolean(tiered), declarations(tools)]);

/** Where Pi looks for it; the launcher of the Linux subsystem does not count. */
function hasBash(): boolean {
  const folders = [process.env.ProgramFiles, process.env['ProgramFiles(x86)']];
  if (folders.some((folder) => folder && existsSync(join(folder, 'Git', 'bin', 'bash.exe')))) return true;
  try {
    const found = execFileSync(windowsProgram('where.exe'), ['bash.exe'], {
      timeout: 3000,
      windowsHide: true,
      stdio: 'pipe',
    });
    return String(found)
      .split(/\r?\n/)
      .some((line) => line.trim() && !/\\(?:system32|sysnative|WindowsApps)\\/i.test(line));
  } catch {
    return false;
  }
}

const pwshFallback = () => process.env.KQ_PI_SHELL || (isWindows && !hasBash() ? commandShell() : '');

/** An empty text to append keeps Pi from looking for a file with one. */
export function bareArgs({ tools }: PiBare, systemFile: string, bridge: string): string[] {
  const off = tools.flatMap(([name, on]) => (on ? [] : name));
  return [
    ...['-ne', '-nc', '-ns', '-np', '-e', bridge, '--tools', '+ls,+grep,+find'],
    ...(off.length > 0 ? ['-xt', off.join(',')] : []),
    ...['--system-prompt', systemFile, '--append-system-prompt', ''],
  ];
}

/** Empty when it can't be had; Pi then compacts in its own way. */
async function tieredExt(folder: string, log: (...parts: unknown[]) => void): Promise<string> {
  const file = join(folder, 'lumivane-tiered.js');
  try {
    await writeChanged(file, await readFile(TIERED_BUILD, 'utf8'));
    return file;
  } catch (error) {
    log('pi-tiered-missing', (error as Error).message.slice(0, 200));
    return '';
  }
}

function keptEnvironment(): Record<string, string | undefined> {
  const own = commandEnvironment();
  const kept = [...ENV_KEEP, ...(isWindows ? ENV_KEEP_WIN : [])].filter((name) => own[name]);
  return { ...Object.fromEntries(kept.map((name) => [name, own[name]])), HOME: homedir() };
}

/** Writes the files for one start, and gives its command. Nothing else of our environment reaches Pi. */
export async function prepareLaunch(options: LaunchOptions, log: (...parts: unknown[]) => void) {
  const { sid, cwd, model, auth, system, tools, bare, window, box } = options;
  if (!box) await learnUserPath();
  const folder = box?.agent ?? agentFolder();
  const session = box?.session ?? sessionFolder(sid);
  const examples = join(agentPackage(), 'examples', 'extensions');
  const bridge = join(folder, 'extensions', 'lumivane-bridge.ts');
  const [toolsFile, systemFile] = [join(session, 'lumivane-tools.json'), join(session, 'lumivane-system.md')];
  const tiered = options.tiered ? await tieredExt(folder, log) : '';
  const [resumes] = await Promise.all([
    !box && continueIn(sid, cwd),
    writeModel(model, auth, folder),
    writeCompaction(model, folder, window, tiered !== ''),
    !box && offerSubagents(join(examples, 'subagent', 'agents'), folder),
    readFile(join(root(), 'bridge.ts'), 'utf8').then((source) => writeChanged(bridge, source)),
    writeChanged(toolsFile, declarations(tools)),
    // As an argument a long text fails the start, and one that names a file stands for that file. None at all would
    // bring Pi's own prompt.
    writeChanged(systemFile, system.trim() ? system : ' '),
  ]);

  const official = extensionPaths(box ? [] : (bare?.extensions ?? enabled())).map((path) => join(examples, path));
  const extensions = [
    ...official,
    ...(bare?.paths.filter((path) => existsSync(path)) ?? []),
    ...(tiered ? [tiered] : []),
  ];
  const args = [
    ...[cli(), '--mode', 'rpc', '--session-dir', session, ...(resumes ? ['--continue'] : [])],
    ...extensions.flatMap((path) => ['-e', path]),
    ...(bare ? bareArgs(bare, systemFile, bridge) : ['--append-system-prompt', systemFile]),
    ...['--provider', model.provider, '--model', model.id],
  ];
  const sandbox = sandboxSettings();
  const env = {
    ...(box?.env ?? keptEnvironment()),
    ...{ PI_CODING_AGENT_DIR: folder, PI_OFFLINE: '1', PI_TELEMETRY: '0', PI_SKIP_VERSION_CHECK: '1' },
    ...{ LUMIVANE_KEY: auth.key, LUMIVANE_TOOLS: toolsFile, LUMIVANE_PWSH: pwshFallback() },
    ...((box || sandbox.on) && { LUMIVANE_BOXED: '1' }),
    ...(tiered && { LUMIVANE_TIERED_WINDOW: String(window ?? ''), LUMIVANE_LANG: getLang() }),
  };
  const program = [process.execPath, ...args];
  const line = box
    ? [...box.enter(Number(new URL(auth.baseUrl).port)), ...program]
    : sandboxed(program, cwd, sandbox, [folder, dirname(session)].map(realOf));
  return { command: { line, cwd, env } satisfies Command, tiered: tiered !== '' };
}

import { basename, join, resolve } from 'node:path';
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { musicToolClass, type PermCall } from '@lumivane/ai/guard';
import { type MusicDecl, type MusicHarness, ORCH_TOOL_NAMES } from '@lumivane/ai/music';
import type { MusicOpen } from '@lumivane/core/channels';
import { isRecord } from '@lumivane/core/formats';
import { getLang, mt } from '@lumivane/core/i18n';
import {
  type Asset,
  isPackRef,
  newPathsOf,
  PROJECT_ROW,
  pathsInProject,
  pathsOfCommands,
  pathValues,
  prepareArgs,
  TessikError,
} from '@lumivane/core/music';
import type { EngineClient, ProjectClient } from '@lumivane/tessik-client/client';
import type { LibraryDirs } from '../../music/index.ts';
import { makeFolder } from '../../save/index.ts';
import { isInside, realOf } from '../../workspace/index.ts';
import { availableMusicTools, type ClientRunner, cachedMusicToolSpecs, musicToolSpecs } from './specs.ts';

const REPLY_MAX = 60_000;
/** So long a turn waits for the engine before it goes on without. */
const PATIENCE_MS = 6000;
/** So long a stopped call may take to tell what it has still done. */
const STOP_MS = 2000;

type Args = Record<string, unknown>;

export interface MusicToolsOpts {
  open: MusicOpen;
  dir: string;
  /** Where instruments and voices lie. */
  libraryDirs(): Promise<LibraryDirs>;
  /** For a subagent or a worker, which may only read: several writers would tangle their steps of undo. */
  sub: boolean;
  /** The list is only to be shown, which is no reason to start the engine. */
  preview?: boolean | undefined;
  /** The mark of the message that is being answered. */
  turn(): string;
  /** Resolves when the call may run; throws when it may not. */
  approve(call: PermCall, card: { tool: string; title: string; detail: string }, signal?: AbortSignal): Promise<void>;
  client: ClientRunner;
  /** Steers the conversation by the song's stages; for the main agent of the application's own loop. */
  harness?: Pick<MusicHarness, 'touched' | 'view'> | undefined;
  /** What the engine reported at its handshake; null before that. */
  engineTools(): readonly string[] | null;
  log(line: string): void;
}

const opened = new WeakMap<EngineClient, Map<string, Promise<ProjectClient>>>();

/** The open song on this client. All who ask share one handle, which is replaced when it has closed or failed. */
export async function projectOf(client: EngineClient, open: MusicOpen): Promise<ProjectClient> {
  const projects = opened.get(client) ?? new Map<string, Promise<ProjectClient>>();
  opened.set(client, projects);
  const { path, cacheDir, assetRoots } = open;
  const entry = projects.get(path);
  if (entry) {
    const known = await entry.catch(() => undefined);
    if (known && known.status !== 'closed' && known.status !== 'error') return known;
    // Somebody else who waited may be opening it anew already.
    if (projects.has(path) && projects.get(path) !== entry) return projectOf(client, open);
  }
  const opening = client.openProject({ path, cacheDir, assetRoots });
  projects.set(path, opening);
  opening.catch(() => projects.get(path) === opening && projects.delete(path));
  return opening;
}

/** A reply without the warnings that the engine has folded out of it. */
export function stripFoldedIssues(reply: unknown): unknown {
  if (!isRecord(reply) || !isRecord(reply.issueSummary) || !('omittedIssues' in reply.issueSummary)) return reply;
  const { omittedIssues: _, ...issueSummary } = reply.issueSummary;
  return { ...reply, issueSummary };
}

function clipped(text: string): string {
  if (text.length <= REPLY_MAX) return text;
  const note = mt('…（太长，截断了：缩小范围再取）', '… (too long, truncated: narrow the range and ask again)');
  return `${text.slice(0, REPLY_MAX)}\n${note}`;
}

/** Fails when the engine takes too long, counted from the stop where there is a signal for one. */
export function inTime<T>(job: Promise<T>, limit = PATIENCE_MS, stop?: AbortSignal): Promise<T> {
  const late = Promise.withResolvers<never>();
  let timer: NodeJS.Timeout | undefined;
  const count = () => {
    timer = setTimeout(() => late.reject(new Error("The music engine doesn't answer")), limit);
  };
  if (stop && !stop.aborted) stop.addEventListener('abort', count, { once: true });
  else count();
  return Promise.race([job, late.promise]).finally(() => {
    clearTimeout(timer);
    stop?.removeEventListener('abort', count);
  });
}

/** The engine's refusal as the model reads it, with what it needs to correct its call. */
function forModel(error: unknown): unknown {
  if (!(error instanceof TessikError)) return error;
  const { code, message, issues } = error;
  const list = issues.length > 0 ? `\n${JSON.stringify({ issues })}` : '';
  return new Error(clipped(`${code}: ${message}${list}`));
}

/**
 * Refuses links that lead out of the project, the first of the folders, and the sound library, also in commands, before
 * anybody is asked. The engine looks again when the call runs.
 */
function refuseStrayLinks(args: Args, pathParams: readonly string[], { song }: Held, folders: readonly string[]): void {
  const commands = Array.isArray(args.commands) ? args.commands : [];
  const references = song?.mirror.getRow('project', PROJECT_ROW)?.metadata.references;
  const named = [...pathValues(args, pathParams), ...newPathsOf(commands, references)];
  if (named.length === 0) return;
  const roots = folders.map(realOf);
  const leadsOut = (path: unknown) =>
    typeof path === 'string' && !roots.some((root) => isInside(realOf(resolve(folders[0]!, path)), root));
  const stray = named.find(leadsOut);
  if (stray === undefined) return;
  const path = JSON.stringify(stray);
  throw new Error(
    mt(
      `${path} 不在工程文件夹里，或者是通到外面的链接：先让用户把文件放进工程文件夹`,
      `${path} is not in the project folder, or is a link that leads out of it: ask the user to put the file itself there first`,
    ),
  );
}

function refuseEditBySub(tool: string, args: Args): void {
  if (musicToolClass(tool, args) === 'read') return;
  throw new Error(
    ORCH_TOOL_NAMES.has(tool)
      ? mt('这里只能查询阶段', 'Only stage queries are allowed here')
      : mt('这里只能查询乐器库', 'Only instrument library queries are allowed here'),
  );
}

/** The files that a call names, wherever they stand in it. */
export const filesOfCall = (args: Args, pathParams: readonly string[], dir: string): string[] =>
  [...pathValues(args, pathParams), ...pathsOfCommands(args.commands)].flatMap((path) =>
    typeof path === 'string' && !isPackRef(path) ? [resolve(dir, path)] : [],
  );

/** The song as it was last held, by which cards name its tracks. */
interface Held {
  song?: ProjectClient;
  /** Those of the built-in bank, once a card had to name one. */
  sounds?: Asset[];
}

const BANK_PATIENCE_MS = 1000;

/** A card names the sound that would play. Without an answer it shows the sound's number. */
async function learnSounds(held: Held, { commands }: Args): Promise<void> {
  const setsSound = (command: Args) => isRecord(command.instrument) || isRecord((command.track as Args)?.instrument);
  if (held.sounds || !Array.isArray(commands) || !commands.filter(isRecord).some(setsSound)) return;
  const { song } = held;
  if (!song?.supports('assets.list')) return;
  const listed = inTime(song.listAssets({ builtin: true, dirs: [], types: ['synth'] }), BANK_PATIENCE_MS);
  const answer = await listed.catch(() => null);
  if (answer) held.sounds = answer.assets;
}

function agentTool(decl: MusicDecl, confine: boolean, held: Held, opts: MusicToolsOpts): AgentTool {
  const { name, label, description, parameters, pathParams, card } = decl;
  const { open, dir, approve, client } = opts;
  const names = {
    /** Its file keeps the name that the song had when it was new. */
    get song() {
      const title = held.song?.mirror.getRow('project', PROJECT_ROW)?.metadata.title;
      return title || basename(open.path).replace(/\.tessik\.json$/i, '');
    },
    track: (id: string) => held.song?.mirror.getRow('tracks', id)?.name,
    sound: (program: number, bank: number) =>
      held.sounds?.find((sound) => sound.program === program && (sound.bank ?? 0) === bank)?.name,
  };

  /** The library's folders, when a call names what lies outside the project. */
  async function soundsFor(given: Args): Promise<LibraryDirs> {
    const project = realOf(dir);
    const isElsewhere = filesOfCall(given, pathParams, dir).some((file) => !isInside(realOf(file), project));
    return isElsewhere ? opts.libraryDirs() : { roots: [], mounts: [] };
  }

  async function execute(id: string, given: unknown, signal?: AbortSignal) {
    const lang = getLang() === 'zh' ? 'zh' : 'en';
    const { roots, mounts } = await soundsFor((given ?? {}) as Args);
    const args = prepareArgs(name, (given ?? {}) as Args, { dir, libraryRoot: roots[0], mounts, pathParams, lang });
    refuseStrayLinks(args, pathParams, held, [dir, ...roots, ...mounts]);
    if (opts.sub) refuseEditBySub(name, args);
    if (card) await learnSounds(held, args);
    const text = card?.(args, names) ?? { title: label, detail: JSON.stringify(args, null, 2).slice(0, 1500) };
    await approve(
      { tool: name, input: args, files: filesOfCall(args, pathParams, dir) },
      { tool: name, ...text },
      signal,
    );
    if (name === 'tessik_bounce_and_probe') await makeFolder(join(dir, 'bounces'));
    const confinePaths = confine && pathParams.length > 0 && pathsInProject(args, pathParams, dir);
    try {
      const called = client(async (engine) => {
        held.song = await projectOf(engine, open);
        return held.song.tool(name, args, { actor: `agent:${opts.turn()}`, confinePaths, signal });
      });
      const reply = await (signal ? inTime(called, STOP_MS, signal) : called);
      const told = stripFoldedIssues(reply);
      opts.harness?.touched();
      const shown = opts.harness ? await opts.harness.view(name, args, told, id) : told;
      const content = [{ type: 'text' as const, text: clipped(JSON.stringify(shown) ?? 'null') }];
      return { content, details: undefined };
    } catch (error) {
      throw forModel(error);
    }
  }
  return {
    name,
    label,
    description,
    parameters: parameters as AgentTool['parameters'],
    executionMode: 'sequential',
    execute,
  };
}

/** The engine's tools for one conversation, or one of its subagents. None when the engine can't be asked. */
export async function musicTools(opts: MusicToolsOpts): Promise<AgentTool[]> {
  const { client, engineTools, log, sub } = opts;
  if (opts.preview) {
    const specs = cachedMusicToolSpecs();
    return specs ? availableMusicTools(specs, null, log).map((decl) => agentTool(decl, false, {}, opts)) : [];
  }
  const answer = await inTime(musicToolSpecs(client)).catch((error: Error) => {
    log(`toolSpecs failed: ${error.message}`);
    return null;
  });
  if (!answer) {
    log('the engine gives no toolSpecs: no tessik_ tools');
    return [];
  }
  const held: Held = {};
  // What is wrong with the song, its first call tells the model.
  if (!sub) held.song = await inTime(client((engine) => projectOf(engine, opts.open))).catch(() => undefined);
  const isOffered = ({ name }: MusicDecl) => !sub || ORCH_TOOL_NAMES.has(name) || musicToolClass(name) === 'read';
  return availableMusicTools(answer.specs, engineTools(), log)
    .filter(isOffered)
    .map((decl) => agentTool(decl, answer.confine, held, opts));
}

import type { AgentTool } from '@earendil-works/pi-agent-core';
import { musicToolClass } from '@lumivane/ai/guard';
import type { McpContent } from '@lumivane/ai/mcp-tools';
import { MUSIC_MISSING_PROMPT, MUSIC_PROMPT } from '@lumivane/ai/music';
import { ChatMap } from '@lumivane/core/chat-memory';
import { createQueue } from '@lumivane/core/queue';
import type { ProjectMcpTool } from '../../corvash/index.ts';
import { approveCall, configs } from '../../guard/index.ts';
import { libraryDirs, withMainClient } from '../../music/index.ts';
import { musicHarnessOf } from './harness.ts';
import { musicOf, musicTurnOf } from './project.ts';
import { cachedMusicToolSpecs } from './specs.ts';
import { musicTools } from './tools.ts';

interface Caller {
  sid: string;
  root(): string;
  /** A subagent or a workflow's worker, in whose name the cards ask. */
  asker?: { label: string; run?: string };
  preview?: boolean;
}

const log = (line: string) => console.error(`[music] ${line}`);

/** A bot's owner has allowed it no songs. */
export function isDelegated(sid: string): boolean {
  const { botTools, botReadOnly, botEditOnly } = configs.get(sid) ?? {};
  return Boolean(botTools || botReadOnly || botEditOnly);
}

/** Conversations whose last turn found no engine that answered. */
const unanswered = new ChatMap<boolean>();

/** The system prompt's section, without which a conversation beside a song knows of none. */
export function musicLine(sid: string): string {
  const project = isDelegated(sid) ? null : musicOf(sid);
  if (project && unanswered.get(sid)) return `\n\n${MUSIC_MISSING_PROMPT(project.open.path)}`;
  const orchestrated = cachedMusicToolSpecs()?.tools.some(({ name }) => name === 'tessik_stage') ?? false;
  return project ? `\n\n${MUSIC_PROMPT(project.open.path, orchestrated)}` : '';
}

/** The engine's tools for the song that the conversation is about. */
export async function sessionMusicTools({ sid, root, asker, preview }: Caller): Promise<AgentTool[]> {
  const project = musicOf(sid);
  if (!project || isDelegated(sid)) return [];
  let engineTools: readonly string[] | null = null;
  const scope = asker?.run ? `${asker.run}#${asker.label}` : asker?.label;
  const tools = await musicTools({
    ...project,
    preview,
    libraryDirs,
    sub: asker !== undefined,
    ...(!asker && { harness: musicHarnessOf(sid) }),
    turn: () => musicTurnOf(sid),
    async approve(call, { title, ...card }, signal) {
      await approveCall(
        sid,
        call,
        { ...card, title: asker ? `${asker.label} · ${title}` : title, ...(asker?.run && { worker: asker.run }) },
        signal,
        { root: root() || undefined, scope },
      );
      // The card may have waited for long.
      if (musicOf(sid)?.open.path !== project.open.path) throw new Error('Music project changed');
    },
    client: (run) =>
      withMainClient((client) => {
        engineTools = client.engine?.tools ?? null;
        return run(client);
      }),
    engineTools: () => engineTools,
    log,
  });
  if (!preview && !asker) unanswered.set(sid, tools.length === 0);
  return tools;
}

/** By conversation, the shell and song of which its hub session has been told. */
const primed = new ChatMap<string>();
export function forgetMusicIntro(sid: string): void {
  primed.delete(sid);
  unanswered.delete(sid);
}

/** What a shell must know before the user's words. It keeps that in its own session, so it is told once. */
export function musicIntro(sid: string, shell: string, message: string): { text: string; commit(): void } {
  const key = `${shell}|${musicOf(sid)?.open.path}`;
  // Before a shell's own command it would make plain words of it.
  const isDue = primed.get(sid) !== key && !message.trimStart().startsWith('/');
  const line = isDue ? musicLine(sid).trim() : '';
  return {
    text: line && `${line}\n\n`,
    commit: () => void (line && primed.set(sid, key)),
  };
}

/** The same tools for an outside shell. It may call several at once: reads run beside each other, edits in their order. */
export async function hubMusicTools(sid: string): Promise<ProjectMcpTool[]> {
  const { engine, music, root } = configs.get(sid) ?? {};
  if (engine !== 'harness' || !music) return [];
  const path = musicOf(sid)?.open.path;
  const tools = await sessionMusicTools({ sid, root: () => root ?? '' });
  const inOrder = createQueue();
  let calls = 0;
  return tools.map(({ name, label, description, parameters, execute }) => ({
    ...{ name, label, description },
    inputSchema: { ...parameters },
    async execute(args, signal) {
      async function run(): Promise<McpContent[]> {
        signal.throwIfAborted();
        if (musicOf(sid)?.open.path !== path) throw new Error('Music project changed');
        const { content } = await execute(`music-${Date.now()}-${++calls}`, args, signal);
        return content as McpContent[];
      }
      return musicToolClass(name, args) === 'read' ? run() : inOrder(run);
    },
  }));
}

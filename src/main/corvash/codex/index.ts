/*
 * Puts the parts of the Codex shell together into one adapter. The model cache and the connections
 * are created once for each adapter and shared by its operations, so a login or command query can
 * use a process that a chat already runs.
 */
import type { RunTurn, ShellAdapter } from '../adapter/index.ts';
import type { ShellMeta } from '../catalog/index.ts';
import { codexAttach } from '../mcp/index.ts';
import { asks } from '../questions/index.ts';
import { readCodexHistoryFile } from '../transcript/index.ts';
import { codexCommands } from './commands.ts';
import { createConnections } from './connection.ts';
import { codexLogin } from './login.ts';
import { codexDecorate, createCodexModels } from './models.ts';
import { createReclaimer } from './reclaim.ts';
import { createThreadOps } from './threads.ts';
import { runCodexTurn } from './turn.ts';

export function createCodexAdapter(meta: ShellMeta): ShellAdapter {
  const { listCodexModels, codexModelInfo, clearModelCache } = createCodexModels();
  const conns = createConnections();
  // Handed to every turn, so the resume streaks outlast a single one.
  const context = { conns, codexModelInfo, resumeStreaks: new Map(), terminateBackground: createReclaimer() };
  const runTurn: RunTurn = (deps, ...turn) => runCodexTurn(deps, context, ...turn);
  return {
    meta,
    runTurn,
    isResident: true,
    startsEarly: true,
    timesCheckpoint: true,
    goal: runTurn,
    // Compaction runs as a turn with a flag, and so takes the same path as a message.
    compact: (deps, request, ctl, send) => runCodexTurn(deps, context, { ...request, compact: true }, ctl, send),
    mcpAttach: codexAttach,
    answerAsk: async (sid, { id, answers }) => void asks.answer(sid, id, answers),
    stop: conns.codexStop,
    stopAll: conns.codexStopAll,
    async models(ctx) {
      const { state, path } = await ctx.info();
      // Without a usable program Codex is not asked, and the list holds just the default.
      if (state === 'ok' && path) return codexDecorate(await listCodexModels(path, ctx));
      return codexDecorate({ models: [{ id: 'default', name: 'Default', default: true }] });
    },
    clearModelCache,
    ...createThreadOps(conns),
    readHistory: ({ env }, { session }) => readCodexHistoryFile(env, session),
    login: (ctx) => codexLogin(ctx, conns.liveCodexRpc()),
    commands: (ctx) => codexCommands(ctx, conns.liveCodexRpc()),
  };
}

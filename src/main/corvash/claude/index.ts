/*
 * Builds the object through which the program drives Claude Code, mostly by binding functions of
 * the neighbouring modules to one interface. The hook server, the model names and the task lists
 * are made once per adapter and shared by its turns. A model that one run reports thus becomes the
 * default of the next, unless the environment or the user's settings name one.
 */
import { ChatMap } from '@lumivane/core/chat-memory';
import { tx } from '@lumivane/core/i18n';
import type { ShellAdapter } from '../adapter/index.ts';
import type { ShellMeta } from '../catalog/index.ts';
import { scanClaudeCommands } from '../commands/index.ts';
import { claudeAttach } from '../mcp/index.ts';
import { asks } from '../questions/index.ts';
import { claudeConfigDir, readClaudeHistoryFile, writeClaudeSession } from '../transcript/index.ts';
import { claudeFork, claudeRollback } from './branches.ts';
import { createHookServer } from './hook.ts';
import { claudeLogin } from './login.ts';
import { createClaudeModels } from './models.ts';
import { createTaskReducer, type TaskReducer } from './stream/index.ts';
import { runClaudeTurn } from './turn.ts';

export function createClaudeAdapter(meta: ShellMeta): ShellAdapter {
  const { claudeModels, claudeDefault, noteClaudeModel } = createClaudeModels();
  const hooks = createHookServer();
  const taskLists = new ChatMap<TaskReducer>();

  function taskReducerFor(sid: string, resumed: boolean): TaskReducer {
    // Only a resumed session carries on its chat's task list. A fresh one, or one for which none
    // is held, starts empty and replaces what was stored.
    const tasks = (resumed && taskLists.get(sid)) || createTaskReducer();
    taskLists.set(sid, tasks);
    return tasks;
  }

  return {
    meta,
    startsEarly: true,
    runTurn(deps, request, ctl, send) {
      const tasks = taskReducerFor(request.sid, !!request.session);
      const context = { hooks, tasks, defaultModel: claudeDefault(deps.env), onModel: noteClaudeModel };
      return runClaudeTurn(deps, context, request, ctl, send);
    },
    stopAll: hooks.stop,
    models: async ({ env }) => claudeModels(env),
    fork: claudeFork,
    rollback: claudeRollback,
    readHistory: ({ env }, { root, session }) => readClaudeHistoryFile(env, root, session),
    async injectHistory({ env }, { root, session, items, info }) {
      // Thrown before anything is written, so an existing session stays as it was.
      if (session) throw new Error(tx('这个外壳不能往已有会话里追加历史'));
      const home = claudeConfigDir(env);
      // `cwd` is taken out so that it does not reach the caller with the rest.
      const { cwd: _, ...written } = await writeClaudeSession({ configDir: home, root, items, version: info.version });
      return { ...written, home, mode: 'file' };
    },
    mcpAttach: claudeAttach,
    login: claudeLogin,
    commands: async ({ root, configDir }) => scanClaudeCommands(root, configDir),
    answerAsk: async (sid, { id, answers }) => void asks.answer(sid, id, answers),
  };
}

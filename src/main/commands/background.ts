import { createContext, Script } from 'node:vm';
import { type BgIo, createBgJobs } from '@lumivane/ai/jobs';
import type { SandboxSettings } from '@lumivane/core/channels';
import { mt } from '@lumivane/core/i18n';
import { onApp } from '@lumivane/runtime';
import { startCommand } from './process-group.ts';

type Io = BgIo<SandboxSettings | undefined>;

const spawnShell: Io['spawn'] = (line, folder, sandbox) => (onOutput, onExit) => ({
  kill: startCommand({
    line,
    folder,
    sandbox,
    onOutput,
    onEnd(code, error) {
      if (error) onOutput(`\n[${error.message}]\n`);
      onExit(error ? -1 : code);
    },
  }),
});

const searching = { script: new Script('search()'), context: createContext() };

/** Only a script's time-out can interrupt a regular expression. */
export const timeLimited: Io['timeLimited'] = (search) => {
  try {
    return searching.script.runInContext(Object.assign(searching.context, { search }), { timeout: 1000 });
  } catch {
    throw new Error(mt('这个正则表达式太慢，换一个简单些的', 'This regular expression is too slow; use a simpler one'));
  }
};

let notify: Io['notify'] = () => {};
const countListeners: Io['changed'][] = [];

/** Sets who carries a command's notices to its conversation. */
export function onBgNotify(send: Io['notify']): void {
  notify = send;
}

/** Hears how many commands run, whenever that changes. */
export function onBgChanged(listener: Io['changed']): void {
  countListeners.push(listener);
}

/** The background commands of all conversations of the built-in engines. */
export const bgJobs = createBgJobs<SandboxSettings | undefined>({
  spawn: spawnShell,
  timeLimited,
  notify: (...notice) => notify(...notice),
  changed(running) {
    for (const listener of countListeners) listener(running);
  },
});

onApp('willQuit', bgJobs.killAll);

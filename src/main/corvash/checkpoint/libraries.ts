// A library and a copy of it have chats of the same keys, and these may work in the same project. Here each chat gets the
// name by which its checkpoints are kept.
import { splitMark } from '@lumivane/core/chat-memory';
import { idsIn } from '../../chat-list/index.ts';
import { keyOnDevice } from '../../library/index.ts';
import type { Checkpoints, CpDeps } from './service.ts';

type Ports = Pick<CpDeps, 'others' | 'running' | 'log'>;
type Operation = (sid: string, root: string, ...others: unknown[]) => Promise<unknown>;

const chatOf = (name: string): string => splitMark(name)[0];

export function byLibrary({ others, running, ...ports }: Ports, create: (ports: Ports) => Checkpoints): Checkpoints {
  const service = create({
    ...ports,
    others: (root, name, ...asked) => others(root, chatOf(name), ...asked),
    running: (name) => running(chatOf(name)),
  });
  const begun = new Map<string, Promise<unknown>>();

  /** A copied chat begins with the checkpoints of those turns that it has brought along. */
  async function begin(sid: string, root: string, name: string): Promise<void> {
    const turns = idsIn(sid, 'kvrCp');
    if (turns.size > 0 && (await service.list(name, root)).length === 0) await service.copy(sid, root, name, turns);
  }

  const apart =
    (operate: Operation): Operation =>
    async (sid, root, ...others) => {
      const name = keyOnDevice(sid);
      if (name !== sid) {
        if (!begun.has(name)) begun.set(name, begin(sid, root, name));
        // The folder may only be away.
        await begun.get(name)!.catch(() => begun.delete(name));
      }
      return operate(name, root, ...others);
    };
  const operations = Object.entries(service).map(([name, operate]) => [name, apart(operate as Operation)]);
  const all: Checkpoints = Object.fromEntries(operations);
  return { ...all, copy: (sid, root, as) => all.copy(sid, root, keyOnDevice(as)) };
}

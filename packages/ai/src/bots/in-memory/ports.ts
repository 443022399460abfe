import type { BotPorts, Computer, ComputerInfo, ScreenProvider } from '../ports/index.ts';
import { createMemoryClock, type MemoryClock } from './clock.ts';
import { createMemoryDisk, type MemoryDisk } from './disk.ts';
import { createMemoryDefinitions, createMemoryStore } from './stores.ts';

const info: ComputerInfo = {
  name: 'This computer',
  os: 'linux',
  arch: 'x64',
  caps: { confineWrites: false, blockNetwork: false, screens: 0, desktopControl: false, workScreen: false },
};

/**
 * The outer call runs while the ports are being built and fixes just the word in the message. The
 * error comes as a rejected promise once the port is used.
 */
const missing = (what: string) => async (): Promise<never> => {
  throw new Error(`No ${what} here`);
};

function memoryComputer(screens?: ScreenProvider): Computer {
  const files = missing('files');
  return {
    info: async () => info,
    fs: {
      roots: async (bot) => ({ own: `/bots/${bot}`, shared: '/bots/shared', windows: false }),
      list: files,
      read: files,
      bytes: files,
      write: files,
      edit: files,
      glob: files,
      grep: files,
      trash: files,
    },
    exec: missing('commands'),
    jobs: {
      start: missing('commands'),
      output: missing('commands'),
      kill: missing('commands'),
      watch: missing('commands'),
    },
    download: missing('network'),
    ...(screens && { screens }),
  };
}

export interface MemoryPorts extends BotPorts {
  clock: MemoryClock;
}

/** One process's ports on a disk that outlives it. Ids are counted, so that a run can be repeated exactly. */
export function createMemoryPorts(
  changes: Partial<BotPorts> & {
    disk?: MemoryDisk;
    clock?: MemoryClock;
    screens?: ScreenProvider;
    models: BotPorts['models'];
  },
): MemoryPorts {
  // Disk, clock and screens are taken out here because they are parts to build with. What stays in
  // `others` is spread over the defaults below.
  const { disk = createMemoryDisk(), clock = createMemoryClock(), screens, ...others } = changes;
  const open = disk.open();
  const computer = memoryComputer(screens);
  // Starting from the number of files keeps a later process on a used disk away from low ids. With
  // 3 files the first id is 3001, written "2bd"; on an empty disk it is "1".
  let ids = disk.files.size * 1000;
  return {
    host: { id: 'host-1', name: 'This computer' },
    store: createMemoryStore(open, clock.now),
    defs: () => createMemoryDefinitions(open),
    computer: () => computer,
    mcp: { tools: async () => [], call: missing('MCP server'), endTurn: async () => {} },
    web: { search: missing('search'), fetch: missing('network'), fakeIp: async () => false },
    notify: { show() {} },
    presence: { online: () => true, idleMs: () => 0, onChange: () => () => {} },
    newId: () => (++ids).toString(36),
    log() {},
    ...others,
    clock,
  };
}

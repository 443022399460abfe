/*
 * Puts together a computer whose main process, windows and two phones share one clock and one
 * seeded source of chance. `loadPrograms` bundles the code once, and `createComputer` uses it for
 * each seed: it prepares the folder, starts the main process and opens the phones. The main
 * process reaches back through `simulation`, to hand over its door for sockets and to open pages.
 * After `kill`, `start` brings up a new process on the same folder and profile.
 */
import * as crypto from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AppWindow } from '../../packages/runtime/src/types.ts';
import type { ServerPorts } from '../../src/main/remote/door/server.ts';
import type { Device } from '../../src/main/remote/settings/index.ts';
import { createChance } from '../harness/chance.ts';
import { createProfile, pageGlobalNames } from './browser.ts';
import { bundle } from './bundle.ts';
import { consoleOf, createClock, createLife, type Life } from './clock.ts';
import { createDisk } from './disk.ts';
import { CHAT, KEY, openWindowPage, type Page } from './pages.ts';
import { openPhone } from './phone.ts';
import { createProgram } from './program.ts';

/** What the stand-ins in the main process find as `simulation`. */
export interface Host {
  folder: string;
  chance(n: number): number;
  /** The questions that a request to the model holds; `isNew` where the last one is yet to be answered. */
  heard(questions: string[], isNew: boolean): void;
  openDoor(onSocket: ServerPorts['onSocket']): void;
  openPage(
    window: AppWindow,
    token: string,
    tell: { loaded(): void; crashed(): void },
  ): { end(): void; reload(): void };
}

type MainProcess = typeof import('./main-process.ts');

/**
 * The same names as the globals handed to `programs.main` in `start`; a change there needs one
 * here.
 */
const mainGlobals = [
  ...['setTimeout', 'setInterval', 'setImmediate', 'clearTimeout', 'clearInterval', 'clearImmediate'],
  ...['Date', 'performance', 'Math', 'process', 'console', 'simulation'],
];

export async function loadPrograms() {
  const [main, page] = await Promise.all([
    bundle('tests/simulation/main-process.ts', false),
    bundle('tests/simulation/page.ts', true),
  ]);
  return {
    main: createProgram<MainProcess>(main, mainGlobals),
    page: createProgram<typeof import('./page.ts')>(page, pageGlobalNames),
  };
}

export type Programs = Awaited<ReturnType<typeof loadPrograms>>;

/** What listens to the real one would never be let go. */
const ownProcess = Object.create(process, { on: { value: () => ownProcess }, once: { value: () => ownProcess } });

export const CHATS = 'userData/Library/.vibe/.ai/chats';

/**
 * Deletes the whole folder first, so it must hold nothing worth keeping. Then it writes one chat
 * without messages and the settings with both phones already paired, stamped with simulated time.
 * It runs once for a computer, so what was written before a `kill` is there for the next `start`.
 */
function prepare(folder: string, time: number): Device[] {
  const project = join(folder, 'userData/Library/.vibe/files/project');
  rmSync(folder, { recursive: true, force: true });
  for (const each of [project, join(folder, CHATS)]) mkdirSync(each, { recursive: true });
  const created = new Date(time).toISOString();
  const chat = { id: CHAT, title: 'T', created, updated: created, project, messages: [], transcript: [] };
  writeFileSync(join(folder, CHATS, `${CHAT}.json`), JSON.stringify(chat));
  const devices = ['phone 1', 'phone 2'].map((id): Device => {
    return { id, name: id, hash: id, created: time, lastSeen: time, perm: 'approve' };
  });
  writeFileSync(
    join(folder, 'userData/remote.json'),
    JSON.stringify({ enabled: true, tunnel: false, devices, authMigrated: 1 }),
  );
  return devices;
}

/** A computer with its windows, and the phones that are paired with it. */
export function createComputer(programs: Programs, seed: number, folder: string, hear?: (text: string) => void) {
  const chance = createChance(seed);
  const clock = createClock();
  // One object handed to the disk of each start, so its state outlasts the process.
  const disk = { isFull: false };
  const profile = createProfile();
  const windows = new Map<AppWindow, Page & { end(): void }>();
  // The questions of each request to the model, while `begun` takes just the last one of those
  // that are new. For "a", "b" with `isNew`, `begun` gains "b".
  const requests: string[][] = [];
  const begun: string[] = [];
  let main: { life: Life; program: MainProcess; onSocket?: ServerPorts['onSocket'] } | undefined;
  const devices = prepare(folder, clock.now());
  const ports = { clock, chance, start: programs.page, hear };

  // Doesn't end a process that still runs, so after the first time it should follow `kill`. Each
  // start gets a new life, and with it timers that end with that process.
  function start(): void {
    const life = createLife(clock);
    const files = createDisk(life, disk, () => chance(3));
    const wait = (ms: number, value: unknown) => new Promise((resolve) => void life.later(ms, () => resolve(value)));
    // A fraction from the seeded chance: 2 ** 29 would give 0.5.
    const random = () => chance(2 ** 30) / 2 ** 30;
    const simulation: Host = {
      folder,
      chance,
      heard(questions, isNew) {
        requests.push(questions);
        if (isNew) begun.push(questions.at(-1)!);
      },
      openDoor(onSocket) {
        // Written to this process's own record, not to `main`, which may be another process or
        // none by the time a late call comes.
        here.onSocket = onSocket;
      },
      openPage(window, token, { loaded }) {
        const accept = (address: string, socket: unknown) =>
          here.program.acceptSocket(address, null as never, socket as never, null as never);
        // The page gets the life of the process that opened it, beside a profile that all windows
        // have in common across restarts.
        const page = openWindowPage(window, token, { ...ports, computer: life, profile, accept, loaded });
        windows.set(window, page);
        return {
          reload: page.reload,
          end() {
            // Taken off the list first, so that `kill` won't end the page a second time.
            windows.delete(window);
            page.end();
          },
        };
      },
    };
    // Must exist before the program does, because the main process may open its door while it is
    // still being loaded. `program` is filled in when that call returns.
    const here: NonNullable<typeof main> = { life, program: undefined as never };
    main = here;
    // Globals first, then the modules that are replaced. Files, waiting and randomness all go
    // through this computer's own, which makes a seed repeatable.
    here.program = programs.main(
      {
        ...{ ...life.globals, simulation, process: ownProcess, console: consoleOf(hear) },
        Math: Object.create(Math, { random: { value: random } }),
      },
      {
        fs: files,
        'fs/promises': files.promises,
        'timers/promises': { setTimeout: wait, setImmediate: (value: unknown) => wait(0, value) },
        crypto: {
          ...crypto,
          // Ids and bytes come from the seed; the rest of `crypto` is the real one.
          randomUUID: () => `${chance(2 ** 30)}-${chance(2 ** 30)}`,
          randomBytes: (size: number) => Buffer.from(Array.from({ length: size }, () => chance(256))),
        },
      },
    );
  }

  start();
  // Looked up at each call, so the phones find a restarted process. It gives undefined while none
  // runs, and also until the running one has opened its door.
  const computer = () => main?.onSocket && { life: main.life, onSocket: main.onSocket };
  const phones = devices.map((device) => openPhone({ ...ports, device, computer }));
  return {
    clock,
    chance,
    disk,
    requests,
    begun,
    profile,
    windows,
    phones,
    // Does nothing while no process runs, as does `report`.
    openWindow: () => void main?.program.createWindow(),
    report: (title: string, text: string) => void main?.program.report(KEY, title, text),
    isRunning: () => main !== undefined,
    start,
    /** The process ends without a word, and its browser with it. */
    kill(): void {
      // The life ends first, so none of its timers can run any more, and `main` is emptied before
      // the lines break, so a phone that looks for the computer at once finds none. The phones
      // themselves live on and lose just their connection.
      main?.life.end();
      main = undefined;
      for (const page of windows.values()) page.end();
      windows.clear();
      for (const phone of phones) phone.line?.break();
    },
  };
}

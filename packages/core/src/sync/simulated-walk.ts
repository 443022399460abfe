/*
 * Drives three simulated people through 200 random steps in one library while their devices sync,
 * and gives a list of complaints that is empty when all went well. A step lets one person act,
 * changes a device from outside or starts a sync. One seeded generator makes the choices and is
 * handed to the people in the shared world, whose owed words are let go here when an event
 * destroys them. After the steps the runs are awaited, all devices come to one server and sync
 * until quiet, and then files, windows and owed words are checked.
 */
import { type Backup, type Cut, type SimulatedDevice, simulatedDevice } from './simulated-device.ts';
import { astray, simulatedPerson, type World, wordsIn } from './simulated-person.ts';
import { simulatedServer } from './simulated-server.ts';
import { MassDeleteError, type SyncState } from './state.ts';

const STEPS = 200;
const MOST_ROUNDS = 40;
const DAY = 86_400_000;
const WRITING = [
  'write',
  'write',
  'write',
  'addCard',
  'addCard',
  'deleteNode',
  'moveNode',
  'mergeCards',
  'splitCard',
  'undo',
  'redo',
  'moveToMap',
] as const;
const WHOLE = ['addMap', 'deleteMap', 'addSet', 'deleteSet', 'restoreSet', 'renameSet', 'renameSetFolder'] as const;
const SOURCES = ['addSource', 'renameSource', 'writeInSource', 'deleteSource'] as const;
const EVENTS = ['backUp', 'restore', 'putBack', 'copy', 'disconnect', 'changeAddress', 'changeServer'] as const;
/** What a run may fail with here. */
const EXPECTED = /Killed|The disk is full|No network|（503）|还在变|太多了|等你决定/;

interface Walk {
  seed: number;
  /** Devices sync side by side, and their runs are cut off. */
  atOnce: boolean;
  /** Their windows work meanwhile, and hear of what the runs write at any time. */
  isShared?: boolean;
  /** Disks are full for a while, windows are killed while they write, clocks differ, and one device is offline for long. */
  isRough?: boolean;
  events?: readonly (typeof EVENTS)[number][];
  setTime(time: number): void;
  log?(line: string): void;
}

/** Three people work in one library while their devices sync. Gives what one of them would miss in the end. */
export async function libraryWalk(walk: Walk): Promise<string[]> {
  const { seed, atOnce, isShared, isRough, events = EVENTS, setTime, log } = walk;
  // A seed of 0 would leave the generator at 0 for good. Seed 1 starts at 7919; the first draw
  // makes that 382258049, so random(100) gives 49.
  let [state, time] = [seed * 7919, Date.UTC(2026, 0, 1)];
  const random = (below: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
  const pick = <Item>(items: readonly Item[]) => items[random(items.length || 1)]!;
  // All clocks share one time and move it on by a millisecond at each reading: an offset shifts
  // what a device reads, not the order of the readings.
  const clock = (offset: number) => () => {
    setTime(++time + offset);
    return time + offset;
  };
  const now = clock(0);
  // Each awaited null lets other pending work take a turn, which is how runs interleave. By
  // default that is 0 to 5 turns, once in thirty up to 399, and none without atOnce.
  const pause = async (most = random(30) === 0 ? 400 : 6) => {
    for (let turns = atOnce ? random(most) : 0; turns > 0; turns--) await null;
  };
  const world: World = { random, pick, owed: new Set(), deleted: new Set(), cutOff: new Set(), count: 0 };
  const faults = { keepsHalves: atOnce && random(3) === 0 };
  const servers = [simulatedServer({ ...faults }, now), simulatedServer({ ...faults }, now)] as const;
  // The index of the person whose disk is full. Later draws go from 0 to 5, and 3 to 5 match
  // nobody, which ends the shortage.
  let full = -1;
  const people = [0, 1, 2].map((at) => {
    const hasRoom = () => full !== at || random(3) === 0;
    const wrong = isRough ? pick([0, 0, -DAY, DAY / 24]) : 0;
    const device = simulatedDevice({ server: servers[0], now: clock(wrong), pause, isShared, hasRoom });
    return { device, person: simulatedPerson(device, world) };
  });
  // A draw of 3 finds nobody, so about one rough walk in four has no device offline. From step 150
  // for 120 steps would outlast the walk: that device syncs again only while all comes to rest.
  const offline = { who: isRough ? people[random(4)]?.device : undefined, from: random(STEPS), steps: random(STEPS) };
  const running = new Map<SimulatedDevice, Promise<unknown>>();
  const hearing = new Set<Promise<unknown>>();
  const backups = new Map<SimulatedDevice, Backup>();
  const formerStates = new Map<SimulatedDevice, SyncState>();

  async function sync(device: SimulatedDevice, cut?: Cut, only?: string[]): Promise<boolean> {
    try {
      const result = await device.sync({ cut, only }).catch((error) => {
        if (!(error instanceof MassDeleteError)) throw error;
        const answers = ['restore', 'delete'] as const;
        // With replaced set, the answer follows from n alone: 7 gives delete, 8 gives restore.
        // Devices asked with the same n thus agree, where a random pick could set them against
        // each other.
        const resolve = error.replaced ? answers[error.n % 2]! : pick(answers);
        return device.sync({ cut, resolve, asked: error });
      });
      log?.(`${people.findIndex((one) => one.device === device)} synced ${JSON.stringify(result)}`);
      return result.uploaded + result.changed.length + result.deletedRemote === 0;
    } catch (error) {
      if (!EXPECTED.test((error as Error).message)) throw error;
      return false;
    }
  }

  /** On all devices, and on the servers that they use. */
  function present(): Set<string> {
    const files = people.flatMap(({ device }) => Object.entries(device.texts()));
    const uploads = people.flatMap(({ device }) => [...device.server.files]);
    // Nobody gets to see an upload that was cut off.
    const inUse = new Set(uploads.flatMap(([path, file]) => (path.endsWith('.partial') ? [] : file)));
    const texts = files.flatMap(([path, text]) => (path.startsWith('.trash/') ? [] : text));
    return wordsIn([...texts, ...Array.from(inUse, ({ bytes }) => new TextDecoder().decode(bytes))]);
  }

  function happen(event: (typeof EVENTS)[number], device: SimulatedDevice): void {
    // Kept before the state is emptied below. A first change of address puts it aside, and the
    // next one swaps it back in.
    const former = device.state;
    const before = present();
    // A copy is taken while the device still has its state and is restored once that is emptied.
    // The other events use the last backup, if there is one.
    const backup = event === 'copy' ? device.backup() : backups.get(device);
    if (event === 'backUp') backups.set(device, device.backup());
    else if (event !== 'putBack') device.state = { files: {} };
    if (event === 'changeServer') device.server = servers[1];
    if (event === 'changeAddress') {
      device.state = formerStates.get(device) ?? device.state;
      formerStates.set(device, former);
    }
    if (backup && ['restore', 'putBack', 'copy'].includes(event)) device.restore(backup);
    // What was nowhere else went with what a backup or another server replaces.
    for (const word of before.difference(present())) world.owed.delete(word);
  }

  await people[0]!.person.createSet('A');
  for (const { device } of people) await sync(device);
  for (const { person } of people) await person.act('addSource');
  for (let step = 0; step < STEPS; step++) {
    // Rolls below 60 are a person's work, which goes on during a sync. From 60 the device itself
    // is concerned, and only while it has no run going: an event replaces the state and server
    // that a run would be using.
    const [{ device, person }, roll] = [pick(people), random(100)];
    if (isShared && random(3) === 0) hearing.add(device.tellNews());
    if (isRough && random(10) === 0) full = random(6);
    const killed = isRough && random(20) === 0 ? random(6) : undefined;
    const isOffline = device === offline.who && step >= offline.from && step < offline.from + offline.steps;
    if (roll < 45) await person.act(pick(WRITING), killed);
    else if (roll < 50) await person.act(pick(WHOLE), killed);
    // Where backups and other servers bring back what had moved, its cards may cite another document.
    else if (roll < 60) await person.act(pick(atOnce ? [...SOURCES, 'moveSourceToSet'] : SOURCES), killed);
    else if (running.has(device)) await pause(300);
    else if (roll < 63) happen(pick(events), device);
    else if (!isOffline) {
      const inLarge = random(2) === 0;
      const cut = { after: random(inLarge ? 6 : 60), by: pick(['network', 'busy', 'kill'] as const), inLarge };
      const folders = [...new Set(Object.keys(device.texts()).map((path) => path.split('/')[0]!))];
      const only = random(2) === 0 ? folders.filter(() => random(3) === 0) : undefined;
      running.set(
        device,
        sync(device, atOnce && random(3) === 0 ? cut : undefined, only).then(() => running.delete(device)),
      );
    }
    // Without atOnce a run ends before the next step begins, so the check for a running device
    // above never holds.
    if (!atOnce) await running.get(device);
    time += pick([0, 0, 0, 50, 700, 30_000]);
    await pause(pick([10, 300, 3000]));
  }
  await Promise.all([...running.values(), ...hearing]);
  full = -1;
  // Devices on two servers could not become equal, so one that has moved draws the others after
  // it.
  const isSplit = people.some(({ device }) => device.server === servers[1]);
  for (const { device } of people) if (isSplit && device.server !== servers[1]) happen('changeServer', device);
  // What is left of a deletion that was cut off is put right once it may count as over.
  for (let round = 0, quiet = 0; quiet < people.length * 2; round++) {
    if (round === MOST_ROUNDS) return ['The devices never come to rest'];
    time += 1_000_000;
    // Devices take turns, so six in a row are two quiet runs for each. A run that moves a file, or
    // fails as expected, starts the count at 0 again.
    quiet = (await sync(people[round % people.length]!.device)) ? quiet + 1 : 0;
  }

  const [texts, ...others] = people.map(({ device }) =>
    Object.fromEntries(Object.entries(device.texts()).filter(([path]) => !/^\.trash\/|\/\.moving\.json$/.test(path))),
  );
  const isSame = (other: object) =>
    JSON.stringify(Object.entries(other).sort()) === JSON.stringify(Object.entries(texts!).sort());
  const outdated: string[] = [];
  for (const { device, person } of people) {
    // Windows have to hear of the last changes first, or they would count as outdated for news
    // that nobody has told them.
    await device.tellNews();
    outdated.push(...(await person.outdated()));
  }
  return [
    ...(others.every(isSame) ? [] : ['The devices differ']),
    ...outdated.map((item) => `A window shows an old ${item}`),
    ...(await astray(
      people.map(({ device }) => device),
      world,
    )),
  ];
}

/*
 * Tests the packet reader, the stream's process handling and the move between stream and
 * screenshots, all without a real process. The stage records each launch with its arguments and
 * orders, and lets a test speak or exit in the process's place. Time is faked, so retries, idling
 * and frame spacing are stepped through to the millisecond. A process here exits only when a test
 * says so, even after it was killed.
 */
import { PassThrough } from 'node:stream';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createLiveHub } from './hub.ts';
import { createPacketReader } from './packets.ts';
import { createLiveScreen, type LiveSub } from './screenshots.ts';
import { createScreenStream, type StreamProcess, streamPlan } from './streamer.ts';

function packet(type: string, body: Buffer): Buffer {
  const head = Buffer.alloc(5);
  // The type byte counts towards the length, as the reader expects.
  head.writeUInt32BE(body.length + 1);
  head.write(type, 4);
  return Buffer.concat([head, body]);
}
const eventPacket = (event: object) => packet('E', Buffer.from(JSON.stringify(event)));
function framePacket(at = 1234.5): Buffer {
  const head = Buffer.alloc(12);
  head.writeUInt16BE(960);
  head.writeUInt16BE(540, 2);
  head.writeDoubleBE(at, 4);
  return packet('F', Buffer.concat([head, Buffer.from([0xff, 0xd8, 1, 2, 3])]));
}

const sub = (fps: number, width = 900) => ({ fps, width, send: vi.fn<LiveSub['send']>() });

/** A stream whose processes the test plays. */
function stage() {
  const world = { display: '47' as string | null, answer: null as 'granted' | 'denied' | null };
  const started: {
    args: string;
    orders: string[];
    killed: boolean;
    say(data: Buffer): void;
    exit(code: number): void;
  }[] = [];
  const perms: string[] = [];
  const onFallback = vi.fn();
  const check = vi.fn(async () => world.answer);
  const stream = createScreenStream({
    launch(args) {
      const stdin = new PassThrough();
      const stdout = new PassThrough();
      let exit = (_code: number | null) => {};
      const shown = {
        args: args.join(' '),
        orders: [] as string[],
        killed: false,
        // Emitting directly hands the bytes to the listener at once, so a test can check the
        // result on its next line.
        say: (data: Buffer) => void stdout.emit('data', data),
        exit: (code: number) => exit(code),
      };
      stdin.on('data', (order) => shown.orders.push(String(order).trim()));
      started.push(shown);
      const process: StreamProcess = {
        ...{ pid: started.length, stdin, stdout },
        kill() {
          shown.killed = true;
        },
        onExit(listener) {
          exit = listener;
        },
      };
      return process;
    },
    present: () => true,
    display: async () => world.display,
    excludePid: async () => 9,
    onPerm: (perm) => perms.push(perm),
    onFallback,
    check,
  });
  // Advancing by nothing still lets pending promises run, which a launch needs because it first
  // awaits the display and the pid.
  return { stream, world, started, perms, onFallback, check, settle: () => vi.advanceTimersByTimeAsync(0) };
}

// This must come before a stage is made, since the stream picks up its clock and timers when it is
// created.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('reads packets however they are cut, and refuses what can be none', () => {
  const read = createPacketReader();
  const bytes = Buffer.concat([
    eventPacket({ event: 'ready', w: 960, h: 540 }),
    packet('E', Buffer.from('{')),
    framePacket(),
  ]);
  // Pieces of 3 bytes split even the 4-byte length. The event that isn't valid JSON gives no
  // record and leaves the frame after it intact.
  const records = Array.from({ length: Math.ceil(bytes.length / 3) }, (_, n) => read(bytes.subarray(n * 3, n * 3 + 3)));
  const jpeg = new Uint8Array([0xff, 0xd8, 1, 2, 3]);
  expect(records.flat()).toEqual([
    { event: { event: 'ready', w: 960, h: 540 } },
    { frame: { jpeg, w: 960, h: 540, at: 1234.5 } },
  ]);
  expect(() => createPacketReader()(Buffer.from([255, 255, 255, 255, 0]))).toThrow('bad packet length 4294967295');
});

it('has one process serve everybody at their own rate, and ends it when nobody has watched for a while', async () => {
  expect(streamPlan([])).toEqual({ fps: 0, width: 960 });
  // 700 is rounded up to the next step of 160, which is 800; the paused watcher's 1280 is left
  // out.
  expect(streamPlan([sub(15, 700), sub(1, 300), sub(0, 1280)])).toEqual({ fps: 15, width: 800 });
  expect(streamPlan([sub(60, 5000)])).toEqual({ fps: 30, width: 1280 });

  const { stream, started, perms, settle } = stage();
  const [fast, slow] = [sub(15), sub(1, 300)];
  stream.set(1, fast);
  stream.set(2, slow);
  await settle();
  expect(started.map(({ args }) => args)).toEqual(['--display 47 --fps 15 --width 960 --exclude-pid 9']);
  for (let n = 0; n < 30; n++) {
    started[0]!.say(framePacket());
    // Frames come 93 and 40 ms apart by turns. At 15 fps a gap below 60 ms counts as too soon, yet
    // the fast watcher gets all 30, because its rate is the process's own. The slow one needs 900
    // ms between frames and gets those at 0, 931 and 1862.
    await vi.advanceTimersByTimeAsync(n % 2 ? 40 : 93);
  }
  expect([fast.send, slow.send].map(({ mock }) => mock.calls.length)).toEqual([30, 3]);
  expect(perms).toEqual(['granted']);
  stream.set(1, sub(1));
  stream.set(1, sub(15, 1280));
  stream.set(2, sub(0));
  stream.set(1, sub(0));
  await vi.advanceTimersByTimeAsync(19_000);
  stream.set(1, sub(15, 1280));
  await vi.advanceTimersByTimeAsync(19_000);
  // Only changes are sent: pausing the slow watcher orders nothing, and the return after 19
  // seconds needs no new rate or width. That return also cancels the idle timer, so the second 19
  // seconds end nothing.
  expect(started[0]!.orders).toEqual(['fps 1', 'fps 15', 'width 1280', 'stop', 'start']);
  stream.drop(1);
  // The idle time starts afresh with the drop and runs out at exactly 20,000 ms.
  await vi.advanceTimersByTimeAsync(19_999);
  expect(stream.running()).toBe(true);
  await vi.advanceTimersByTimeAsync(1);
  expect([stream.running(), started[0]!.killed]).toEqual([false, true]);
  stream.set(1, sub(15));
  await settle();
  expect(started).toHaveLength(2);
});

it('starts again what has crashed, gives up after the third time, and tries anew on another display', async () => {
  const { stream, world, started, perms, onFallback, check, settle } = stage();
  stream.set(1, sub(15));
  await settle();
  started[0]!.say(framePacket());
  started[0]!.exit(65);
  // The first failure waits 500 ms and the second 1000. A frame would set the count back to 0, but
  // the later processes send none, so the third exit gives up.
  await vi.advanceTimersByTimeAsync(499);
  expect(started).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(1);
  started[1]!.exit(65);
  await vi.advanceTimersByTimeAsync(1000);
  world.answer = 'denied';
  started[2]!.exit(65);
  await settle();
  expect([onFallback.mock.calls.length, check.mock.calls.length, stream.usable()]).toEqual([1, 1, false]);
  expect(perms).toEqual(['granted', 'denied']);
  await stream.kick('granted');
  expect(started).toHaveLength(4);
  started[3]!.exit(64);
  // Exit code 64 gives up without a retry, and a kick on the same display doesn't lift that.
  await stream.kick();
  expect([started.length, onFallback.mock.calls.length]).toEqual([4, 2]);
  world.display = '48';
  await stream.kick();
  expect(started[4]?.args).toContain('--display 48');
  started[4]!.exit(66);
  // Exit code 66 made the stream forget the display, so the same number 48 counts as a change and
  // allows a new try.
  await stream.kick();
  expect(started).toHaveLength(6);
  await stream.kick();
  expect(started[5]!.killed).toBe(false);
  world.display = null;
  await stream.kick();
  // A closed display ends the process but is no fallback, so the count stays at the three exits
  // that gave up.
  expect([started[5]!.killed, stream.running(), onFallback.mock.calls.length]).toEqual([true, false, 3]);
  world.display = '48';
  await stream.kick();
  started[6]!.exit(64);
  // Kicking while the display is closed clears the remembered number; without this step the return
  // of 48 would look unchanged and the stream would stay off.
  world.display = null;
  await stream.kick();
  world.display = '48';
  await stream.kick();
  expect(started).toHaveLength(8);
});

it('starts anew when what it hears can’t be read', async () => {
  const { stream, started, settle } = stage();
  stream.set(1, sub(15));
  await settle();
  // Eight zero bytes announce a length of 0, which the reader refuses.
  started[0]!.say(Buffer.alloc(8));
  // The killed process stays the current one until its exit is reported, and only that exit
  // schedules the next start.
  expect([started[0]!.killed, stream.running()]).toEqual([true, true]);
  started[0]!.exit(0);
  await vi.advanceTimersByTimeAsync(500);
  expect(started).toHaveLength(2);
});

it('moves the watchers to screenshots while the stream may not be taken, and back', async () => {
  const { stream, started, onFallback, settle } = stage();
  const grab = vi.fn(async () => ({ open: true, mine: true }));
  const shots = createLiveScreen({ grab, busy: () => false });
  const hub = createLiveHub(shots, stream);
  // The hub needs the stream to exist first, so the callback is connected afterwards.
  onFallback.mockImplementation(() => hub.reroute());
  hub.set(1, sub(15));
  await settle();
  const where = () => [hub.via(), stream.size(), shots.size()];
  expect(where()).toEqual(['stream', 1, 0]);
  started[0]!.say(eventPacket({ event: 'denied' }));
  started[0]!.exit(77);
  // All this holds without waiting: the exit handler reroutes in the same call, and the screenshot
  // loop grabs as soon as it gets its watcher.
  expect([...where(), stream.perm(), grab.mock.calls.length]).toEqual(['shots', 0, 1, 'denied', 1]);
  // The stream has no watchers during its own kick, so the second process starts only once the hub
  // has moved the watcher back.
  await hub.kick('granted');
  await settle();
  expect([...where(), started.length]).toEqual(['stream', 1, 0, 2]);
  hub.stop();
  expect([hub.size(), stream.running(), started[1]!.killed]).toEqual([0, false, true]);
});

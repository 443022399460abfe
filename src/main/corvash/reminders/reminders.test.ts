/*
 * Checks the notifier on fake timers with an in-memory table of waiting cards, and the push
 * settings and sending against a temporary folder and a real local HTTP server. The notifier tests
 * move the clock by hand and compare the collected notes and pushes, so their numbers depend on
 * the default wait of 180 s, merge of 5 s and recheck of 60 s. The push tests go from address
 * checks to stored settings to the requests that arrive.
 */
import { once } from 'node:events';
import { statSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { createNotifier } from './notifier.ts';
import { createPushCfg, normalizeServer, sendPush } from './push.ts';

// Fake timers or a stubbed environment left behind would change the later tests, of which the last
// does real network traffic.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

describe('the notifier', () => {
  const pass = (seconds: number) => vi.advanceTimersByTime(seconds * 1000);

  // `seen.looks` stands for both the chat and the desktop being looked at. The waits are left out,
  // so the defaults apply.
  function setUp() {
    vi.useFakeTimers();
    const waiting: Record<string, number> = {};
    const seen = { looks: false, pushes: [] as unknown[], notes: [] as string[] };
    const notifier = createNotifier({
      waiting: (sid) => waiting[sid] ?? 0,
      front: () => seen.looks,
      desktopFront: () => seen.looks,
      push: (...push) => seen.pushes.push(push),
      desktop: ({ kind }) => seen.notes.push(kind),
    });
    function cards(sid: string, count: number): void {
      const more = count > (waiting[sid] ?? 0);
      // Set before the notifier is called, because it reads the count through `waiting`.
      waiting[sid] = count;
      (more ? notifier.pending : notifier.settled)(sid);
    }
    return { notifier, seen, cards };
  }

  it('notifies at once and pushes after the wait, once until all cards are answered', () => {
    const { seen, cards } = setUp();
    cards('a', 1);
    pass(179);
    expect([seen.notes, seen.pushes]).toEqual([['wait'], []]);
    // Due at 180 s and merged until 185 s, so the push is out by 186 s. The card changes after it
    // belong to the same episode and bring nothing new.
    pass(7);
    for (const count of [2, 1, 2]) cards('a', count);
    pass(400);
    expect([seen.notes, seen.pushes]).toEqual([['wait'], [[1, 'a']]]);

    // Zero cards end the episode, so the next card starts one that may push again.
    for (const count of [0, 1]) cards('a', count);
    pass(2);
    cards('b', 2);
    cards('c', 1);
    pass(60);
    cards('c', 0);
    pass(400);
    // `a` falls due at 180 s and `b` at 182 s, inside the merge that ends at 185 s. `c` was
    // answered, which leaves 1 + 2 cards, and no chat is named because there are two.
    expect(seen.pushes.slice(1)).toEqual([[3, undefined]]);
  });

  it('waits for who looks to leave, and tells only of turns that were long or failed', () => {
    const { notifier, seen, cards } = setUp();
    seen.looks = true;
    cards('a', 1);
    notifier.finished('b', { failed: true, ms: 60_000 });
    // The chat is looked at when its wait ends at 180 s, so it is checked again at 240, 300 and
    // 360 s.
    pass(400);
    expect([seen.notes, seen.pushes]).toEqual([[], []]);
    seen.looks = false;
    // The check at 420 s finds nobody looking, and the push follows at 425 s, before the 465 s
    // reached here.
    pass(65);
    for (const [failed, ms] of [
      [false, 3000],
      [false, 60_000],
      [true, 1000],
    ] as const)
      notifier.finished('b', { failed, ms });
    expect([seen.notes, seen.pushes]).toEqual([['done', 'failed'], [[1, 'a']]]);
  });
});

describe('pushes', () => {
  it('takes plain http only on a private network', () => {
    const allowed = [
      '10.1.2.3:8080',
      '192.168.1.5',
      '172.20.0.1',
      'localhost:2586',
      'nas.local',
      '[::1]:8080',
      '[fd12::1]',
    ];
    // Names that only begin like a private address, then addresses just outside the ranges:
    // `fc::1` means 00fc, which fc00::/7 does not cover.
    const refused = ['10.example.com', '127.0.0.1.example.com', 'localhost.example.com', '172.32.0.1', '[fc::1]'];
    expect([...allowed, ...refused].filter((host) => normalizeServer(`http://${host}`))).toEqual(allowed);
    const others = [' example.com/path?q ', 'https://me:pw@example.com', 'ftp://example.com', '', 7];
    expect(others.map(normalizeServer)).toEqual(['https://example.com', ...Array(4).fill(undefined)]);
  });

  it('keeps a private topic per device, and refuses wrong settings whole', () => {
    const file = join(folderWith({ 'push.json': '{"mode":"loud","topics":{"x":"short"}}' }), 'push.json');
    const store = createPushCfg(file);
    // The unknown mode and the short topic are both dropped on reading.
    expect([store.get(), store.linkFor('a')]).toEqual([{ mode: 'off', topics: {} }, null]);
    const answers = [store.set('custom', 'http://127.0.0.1:8080/x'), store.set('custom', 'ftp://x'), store.set('loud')];
    expect(answers).toEqual([true, false, false]);
    expect(store.linkFor('a')).toMatch(/^ntfy:\/\/127\.0\.0\.1:8080\/jxo[\w-]{32}\?secure=false$/);
    const topic = store.topicFor('b');
    store.drop('a');
    store.set('off');
    // A second store has to read the file, which shows that the changes were written. The server
    // outlives the mode `off`.
    expect(createPushCfg(file).get()).toEqual({ mode: 'off', server: 'http://127.0.0.1:8080', topics: { b: topic } });
    expect(statSync(file).mode & 0o077).toBe(0);
  });

  it('sends a count to paired phones only, and logs neither topic nor address', async () => {
    const bodies: unknown[] = [];
    const server = createServer(async (request, response) => {
      bodies.push(await json(request));
      // An error status, so that the refused push must end in a warning and not in a rejection.
      response.writeHead(429).end();
    }).listen(0, '127.0.0.1');
    onTestFinished(() => void server.close());
    await once(server, 'listening');
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    const log = vi.spyOn(console, 'log').mockReturnValue();
    // `gone` has a topic but is missing from `phones`, so `jxoB` must not turn up in `bodies`.
    const topics = { phone: 'jxoA', gone: 'jxoB' };
    const own = (port: number) => ({ mode: 'custom' as const, server: `http://127.0.0.1:${port}`, topics });

    const phones = new Map([['phone', 'lumivane://zarize/a']]);
    await sendPush(own((server.address() as AddressInfo).port), phones, 2);
    // Nothing is expected to listen on port 9, which gives the failed connection behind the
    // `TypeError`.
    await sendPush(own(9), phones, 1);
    vi.stubEnv('KQ_USER_DATA', '/isolated');
    await sendPush({ mode: 'public', topics }, phones, 1);
    expect(bodies).toEqual([
      { topic: 'jxoA', title: 'Lumivane', message: '2 件事等你', click: 'lumivane://zarize/a', priority: 4 },
    ]);
    // The first argument of each warning is left out; the rest holds only the status or the
    // error's name.
    expect(warn.mock.calls.map((call) => call.slice(1))).toEqual([[429], ['TypeError']]);
    expect(log).toHaveBeenCalledOnce();
  });
});

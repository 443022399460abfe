/*
 * Builds the page's API over a fake channel and checks it from both ends: which members exist for
 * a system and its features, which requests the calls send, and what handlers receive when events
 * are delivered by hand. Each test makes its own page, since listeners, parked notices and link
 * states live as long as the API that made them. Many checks need no waiting, because the fake
 * channel notes requests and delivers events synchronously.
 */
import type { Api, Features } from '@lumivane/core/capabilities';
import { describe, expect, it, vi } from 'vitest';
import { FakeChannel, FakePort } from './fake-channel.ts';
import { makeApi } from './make-api.ts';

/**
 * The default system is one that has both `keepAlive` and `desktop`. On `linux` the optional calls
 * below would quietly send nothing.
 */
function page(os = 'darwin', features: Features = {}) {
  const channel = new FakeChannel();
  return { channel, api: makeApi(channel, os, features) };
}

describe('the members that a page gets', () => {
  // One reader for each member that depends on system or features. The order of the keys matters:
  // the names found are compared with the expected lists in this order.
  const varying = {
    'fs.readTexts': (api: Api) => api.fs.readTexts,
    'bots.onFrame': (api: Api) => api.bots.onFrame,
    'bots.input': (api: Api) => api.bots.input,
    'bots.secret': (api: Api) => api.bots.secret,
    botLinks: (api: Api) => api.botLinks,
    keepAlive: (api: Api) => api.keepAlive,
    desktop: (api: Api) => api.desktop,
    'desktop.installDriver': (api: Api) => api.desktop?.installDriver,
  };
  const screens = ['bots.onFrame', 'bots.input', 'bots.secret', 'botLinks'];

  it.each([
    ['darwin', {}, [...screens, 'keepAlive', 'desktop']],
    ['win32', {}, [...screens, 'desktop', 'desktop.installDriver']],
    ['linux', {}, screens],
    ['darwin', { remote: true }, ['fs.readTexts']],
  ])('on %s with %o', (os, features, present) => {
    const { api } = page(os, features);
    const found = Object.entries(varying).filter(([, read]) => read(api) !== undefined);
    expect(found.map(([name]) => name)).toEqual(present);
    expect([api.os, api.features, api.agent.readingDials]).toEqual([os, features, true]);
  });

  it('listen from the start only where something can come', () => {
    // `bot:frame` is missing on purpose: its listener is attached with the first handler, whereas
    // links, notices and the live picture listen as soon as their members are made. A remote page
    // gets neither links nor the live picture, so it keeps `bot:open` alone.
    const links = ['botc:event', 'botc:frame', 'botc:state'];
    expect(page('linux').channel.listening().sort()).toEqual(['bot:open', ...links]);
    expect(page('win32').channel.listening().sort()).toEqual(['bot:open', ...links, 'desktop:live-port']);
    expect(page('win32', { remote: true }).channel.listening()).toEqual(['bot:open']);
  });
});

describe('requests', () => {
  // Each row gives a call and the one request it must cause, channel first. The secret's row
  // catches its failure because the fake has no reply for it, which `resultOf` turns into an
  // error; the request has been noted by then.
  it.each<[string, (api: Api) => unknown, unknown[]]>([
    ['own name behind the prefix', (api) => api.fs.writeText('a.md', 'x'), ['fs:writeText', 'a.md', 'x']],
    ['another channel', (api) => api.agent.approve(7, 'allow'), ['agent:approve-result', 7, 'allow']],
    ['a shared prefix', (api) => api.extAgents.reveal(), ['ext:reveal']],
    ['a switch read', (api) => api.schedules.loginItem.get(true), ['schedules:loginItem']],
    ['a switch set', (api) => api.keepAlive?.set(false), ['bot:keepAlive', false]],
    ['no window', (api) => api.desktop?.moveBack(), ['desktop:move-back', null]],
    [
      'a record',
      (api) => api.agent.corvash.privacyDecide('s', 'g', 'no'),
      ['corvash:privacyDecide', { sid: 's', gate: 'g', choice: 'no' }],
    ],
    ['input', (api) => api.bots.input?.('b', [1]), ['bot:input', { b: 'b', e: [1] }]],
    [
      'a secret',
      (api) => api.bots.secret?.('b', 'c', 'pw').catch(() => {}),
      ['bot:rpc', { method: 'cards.secret', params: { cardId: 'c', value: 'pw' } }],
    ],
  ])('with %s', (_, ask, sent) => {
    const { api, channel } = page();
    ask(api);
    expect(channel.requests).toEqual([sent]);
  });

  it('to a bot host fail with the code first', async () => {
    const { api, channel } = page();
    // Without a reply there is neither code nor message, so the error is the fallback `internal`,
    // a colon, a space and nothing more.
    await expect(api.bots.rpc('list')).rejects.toThrow(/^internal: $/);
    channel.replies['bot:rpc'] = { ok: false, error: { code: 'rules-full', message: 'x' } };
    await expect(api.bots.rpc('list')).rejects.toThrow(/^rules-full: x$/);
    channel.replies['bot:rpc'] = { ok: true, result: 7 };
    await expect(api.bots.rpc('list')).resolves.toBe(7);
  });
});

describe('events', () => {
  it('reach each handler without the event record, until exactly that one unsubscribes', () => {
    const { api, channel } = page();
    const [first, second, data] = [vi.fn(), vi.fn(), vi.fn()];
    // `first` leaves between the two changes and is called once, `second` twice. Both listen on
    // one channel, so this shows that leaving removes a single handler.
    const leave = api.extensions.onChanged(first);
    api.extAgents.onChanged(second);
    const close = api.terminal.on({ data });
    channel.deliver('ext:changed');
    leave();
    channel.deliver('ext:changed');
    channel.deliver('terminal:data', 1, 'ls', 2);
    // The handlers given to `terminal.on` include none for the exit, which has to pass without an
    // error.
    channel.deliver('terminal:exit', 1, 0);
    close();
    channel.deliver('terminal:data', 1, 'ls', 4);
    expect([first.mock.calls.length, second.mock.calls.length, data.mock.calls]).toEqual([1, 2, [[1, 'ls', 2]]]);
  });

  it('of due tasks tell the main process that this window takes them', () => {
    const { api, channel } = page();
    api.schedules.onDue(() => {});
    // The request goes out on subscribing, before any task has come.
    expect(channel.requests).toEqual([['schedules:ready']]);
  });

  it('keep the newest early bot notice for the first handler, and have one handler at a time', () => {
    const { api, channel } = page();
    const [first, second] = [vi.fn(), vi.fn()];
    // Nobody listens yet, so `b` takes the place of `a`, and `first` gets `b` as it subscribes.
    channel.deliver('bot:open', { botId: 'a' });
    channel.deliver('bot:open', { botId: 'b' });
    const leaveFirst = api.bots.onOpen(first);
    api.bots.onOpen(second);
    // A late departure: `second` has already taken over, so this must not remove it, and `c` still
    // reaches it.
    leaveFirst();
    channel.deliver('bot:open', { botId: 'c' });
    expect([first.mock.calls, second.mock.calls]).toEqual([[[{ botId: 'b' }]], [[{ botId: 'c' }]]]);
  });
});

describe('screen frames', () => {
  const jpeg = new Uint8Array([1]);

  it('are acknowledged after every handler had them, also when one throws or none is left', () => {
    const { api, channel } = page();
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const seen: unknown[] = [];
    // The first handler throws, yet the second must get the frame. It also notes how many requests
    // were sent so far: 0 proves that the acknowledgement comes after the handlers.
    const leave = [
      api.bots.onFrame?.(() => {
        throw new Error('broken view');
      }),
      api.bots.onFrame?.((frame) => seen.push([frame, channel.requests.length])),
    ];
    channel.deliver('bot:frame', { botId: 'b', n: 1 }, jpeg);
    for (const unsubscribe of leave) unsubscribe?.();
    // Nobody is subscribed any more, but the listener stays on the channel. Without an
    // acknowledgement for frame 2 the main process would wait for it and send no more.
    channel.deliver('bot:frame', { botId: 'b', n: 2 }, jpeg);
    expect(seen).toEqual([[{ botId: 'b', n: 1, jpeg }, 0]]);
    expect(channel.requests).toEqual([1, 2].map((n) => ['bot:frame-ack', { b: 'b', n }]));
    expect(log).toHaveBeenCalledWith('bot:frame', expect.any(Error));
    log.mockRestore();
  });

  it('of this computer come from the newest port only', () => {
    const { api, channel } = page();
    const frames: unknown[] = [];
    api.desktop?.onFrame((frame) => frames.push(frame));
    const ports = [new FakePort(), new FakePort()];
    channel.deliverWith([ports[0]!], 'desktop:live-port');
    // A message without a port changes nothing: the held port stays open until a new one really
    // takes its place.
    channel.deliver('desktop:live-port');
    expect(ports[0]?.closed).toBe(false);
    channel.deliverWith([ports[1]!], 'desktop:live-port');
    expect([ports[0]?.closed, ports[1]?.started]).toEqual([true, true]);
    ports[1]?.receive('picture');
    expect(frames).toEqual(['picture']);
  });
});

describe('a turn of the command-line tool', () => {
  // A `progress` answer is intermediate and leaves the port open; a record without such a field
  // ends the turn, and so does `null`, which is no record at all.
  it.each([
    [{ progress: 'half' }, false],
    [{ id: 1, text: 'done' }, true],
    [null, true],
  ])('after the answer %o has closed its port: %s', (answer, closed) => {
    const { api, channel } = page();
    const port = new FakePort();
    const input = vi.fn();
    api.extAgents.onCliTurn((request, reply, setInput) => {
      expect(request).toBe('turn');
      // Arrives while the handler runs but has set no input function yet, so it is dropped and
      // missing from the calls expected below.
      port.receive('too early');
      setInput(input);
      reply(answer);
    });
    // The handler must not run here: its check of the request would throw on this text.
    channel.deliver('ext:cli-turn', 'no port, no turn');
    channel.deliverWith([port], 'ext:cli-turn', 'turn');
    // The fake port delivers even after `close`, so `cancel` reaches the input function in all
    // three rows.
    port.receive('cancel');
    expect([port.posted, port.closed, input.mock.calls]).toEqual([[answer], closed, [['cancel']]]);
  });
});

describe('links to other computers', () => {
  it('keep one bridge and the newest state for each', async () => {
    const { api, channel } = page();
    const bridge = api.botLinks?.bridge('l1');
    expect(api.botLinks?.bridge('l1')).toBe(bridge);
    expect(bridge?.state()).toEqual({ online: false, connecting: true, revoked: false, error: null, reset: 0 });
    // `reset: 1` tells a state that was really received from the default, which has 0.
    const state = (online: boolean) => ({ online, connecting: false, revoked: false, error: null, reset: 1 });
    channel.deliver('botc:state', { link: 'l1', state: state(true) });
    // The list calls both links offline. `l1` has had its state by an event and stays online,
    // while `l2` knew none and takes the list's, hence the expected `true` and 1.
    channel.replies['botc:list'] = ['l1', 'l2'].map((id) => ({ id, name: id, state: state(false) }));
    await api.botLinks?.list();
    expect([bridge?.state().online, api.botLinks?.bridge('l2').state().reset]).toEqual([true, 1]);
  });
});

describe('addresses and paths', () => {
  // Backslashes become separators and each segment is encoded by itself, so `#` can't begin a
  // fragment and the drive's colon becomes `%3A`.
  it.each([
    ['C:\\a b\\c#.txt', 'kq-proj://f/C%3A/a%20b/c%23.txt'],
    ['/Users/x/a.md', 'kq-proj://f/Users/x/a.md'],
  ])('of the project file %s', (path, address) => {
    expect(page().api.agent.fileUrl(path)).toBe(address);
  });

  it('of a dropped file are null when they cannot be had', () => {
    const fails = () => {
      throw new Error('no such file');
    };
    // In order: no `pathFor` at all, one that throws, one that gives an empty path, and one that
    // succeeds. The first three must all end as null, so that callers have a single case to check.
    const paths = [{}, { pathFor: fails }, { pathFor: () => '' }, { pathFor: () => '/a.wav' }];
    expect(paths.map((features) => page('darwin', features).api.music.libPathFor('file'))).toEqual([
      null,
      null,
      null,
      '/a.wav',
    ]);
  });
});

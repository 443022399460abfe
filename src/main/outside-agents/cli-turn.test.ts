/*
 * Checks which requests `cliRequest` lets in and how `cliTurn` carries one through. The window is
 * a stub: `begin` starts a turn, and the test then plays the page by calling `say` or closing the
 * port. All turns share the module's set of busy sessions, so each must end before the next can
 * use the same session.
 */
import { realpathSync } from 'node:fs';
import { tmpdir } from 'node:os';
import type { CliTurnRequest } from '@lumivane/core/channels';
import { expect, it, vi } from 'vitest';
import { cliRequest, cliTurn, type TurnHooks } from './cli-turn.ts';

/**
 * The prompt is exactly as long as allowed, so one more character is refused below. The `/.` shows
 * that the path is resolved.
 */
const valid = { project: `${tmpdir()}/.`, prompt: 'x'.repeat(128_000) };

// Each row changes a request that is otherwise valid, so the refusal can only come from the fields
// given.
it.each([
  [{ project: '.' }, 'absolute project path'],
  [{ project: process.execPath }, 'project directory'],
  [{ prompt: ' \n' }, 'Expected a task'],
  [{ prompt: `${valid.prompt}x` }, 'Expected a task'],
  [{ resume: '../other' }, 'Invalid session ID'],
  [{ engine: ['storm'] }, 'Unknown engine'],
  [{ engine: 'flash' }, 'Unknown engine. There are Revazez, Reruvovid, Dudor, Corvash'],
  [{ engine: 'storm', shell: 'codex' }, 'Invalid shell'],
  [{ engine: 'corvash', shell: 'unknown' }, 'Invalid shell'],
  [{ resume: 'abcd1234', engine: 'storm' }, 'existing engine'],
])('refuses request %#', (change, error) => expect(cliRequest({ ...valid, ...change })).rejects.toThrow(error));

it.each([
  ['Revazez', 'zazeduz'],
  ['reruvovid', 'lightning'],
  ['storm', 'storm'],
])('knows the engine %s', async (engine, code) =>
  expect(await cliRequest({ ...valid, engine })).toMatchObject({ engine: code }),
);

// `yes` is not `true`, so `interactive` becomes false, and fields that the function does not name
// are dropped.
it("takes none of a phone's or a bot's fields from the socket", async () => {
  const request = await cliRequest({ ...valid, interactive: 'yes', remoteReply: true, botTask: true });
  expect(request).toEqual({ ...valid, project: realpathSync(tmpdir()), list: false, interactive: false });
});

function begin(fields: Partial<CliTurnRequest> = {}, hooks: Partial<TurnHooks> = {}) {
  const closed = Promise.withResolvers<void>();
  const port = { postMessage: vi.fn(), close: closed.resolve, closed: closed.promise };
  const sendWithPort = vi.fn((_channel: string, _args: unknown[], _receive: (message: unknown) => void) => port);
  const stop = new AbortController();
  const request = { ...valid, list: false, interactive: true, resume: 'abcd1234', ...fields };
  const result = cliTurn({ sendWithPort }, request, stop.signal, { onInput() {}, progress() {}, ...hooks });
  // `cliTurn` reaches `sendWithPort` before its first await, so the call is already recorded here.
  // A turn refused as busy has none, hence the defaults.
  const [, [sent] = [], say = () => {}] = sendWithPort.mock.calls[0] ?? [];
  return { result, port, stop, sent, say };
}

it('lets one turn at a time use a session, and frees it however the turn ends', async () => {
  const first = begin();
  await expect(begin().result).rejects.toThrow('Session already in use');
  // Steering has a key of its own, `steer:abcd1234`, so it may run beside the turn that holds
  // `abcd1234`.
  const steering = begin({ remoteSteer: 'steer' });
  steering.port.close();
  await expect(steering.result).rejects.toThrow('Lumivane window disconnected');
  first.stop.abort();
  await expect(first.result).rejects.toThrow('CLI turn cancelled');
  expect(first.port.postMessage).toHaveBeenCalledWith('cancel');

  for (const [last, error] of [
    [
      { error: 'No model', id: 'abcd1234' },
      { message: 'No model', session: 'abcd1234' },
    ],
    [{ started: 'abcd1234' }, { message: 'Invalid CLI response' }],
  ] as const) {
    // Would fail as busy if the turn before had not freed the session. Without a `started` hook,
    // the second message counts as an invalid response.
    const { say, result } = begin();
    say(last);
    await expect(result).rejects.toMatchObject(error);
  }
});

it("relays a bot's start and receipts", async () => {
  const [started, receipt] = [vi.fn(), vi.fn()];
  const { say, sent, result } = begin({}, { started, receipt, operation: { action: 'resume' } });
  for (const message of [{ started: 'a' }, { receipt: 'r', accepted: 1 }, { text: 'Done', id: 'a' }]) say(message);
  expect(await result).toBe('{"id":"a","text":"Done"}');
  expect(sent).toMatchObject({ botTask: true, operation: { action: 'resume' } });
  // `accepted: 1` is not `true`, so the receipt is passed on as false.
  expect([started.mock.calls, receipt.mock.calls]).toEqual([[['a']], [['r', false]]]);
});

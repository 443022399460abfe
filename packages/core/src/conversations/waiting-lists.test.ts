/*
 * Runs the waiting lists against a conversation file that never changes, as a crash would leave
 * it. Each test starts a fresh process with `begin`, and state passes from one process to the next
 * only through a shared `boxes` map. The tests check who sees a message, who may take it back and
 * whose words it keeps.
 */
import { expect, it } from 'vitest';
import { createWaitingLists, THIS_COMPUTER, type WaitingPorts } from './index.ts';

/**
 * An entry without `writer` belongs to this computer.
 */
const FILED = [
  { id: 'own' },
  { id: 'of a phone', writer: 'phone' },
  { id: 'of a phone that was removed', writer: 'removed' },
  { id: 'report', auto: true },
];

/** Lists in a process that has just begun, after one that knew these `boxes`. */
function begin(engine?: string, boxes = new Map<string, string>()) {
  const talk = {
    fields: { engine, queued: FILED },
    messages: [],
    stored: new Set(FILED.map(({ id }) => id)),
    since: 0,
  };
  const ports: WaitingPorts<string> = {
    boxes,
    ...{ tell() {}, save() {}, keepBoxes: async () => {} },
    ...{ isRunning: () => false, isHeard: () => false, isWithdrawn: () => false },
    // Every read gives the same `talk`, and `save` does nothing, so the file still lists messages
    // that have been taken back.
    read: async (_, __, use) => use(talk),
    deviceOf: (asker) => asker,
    isPaired: (device) => device === 'phone',
  };
  const lists = createWaitingLists(ports);
  const shown = async (device: string) => {
    // `shownTo` reads only memory and gives an empty list until something has filled the queue
    // from the file.
    await lists.look(device, 'chat', true);
    return lists.shownTo(device, 'chat').map(({ id, unsaid = false }) => [id, unsaid]);
  };
  return { lists, shown };
}

it('gives what a crash has left to who wrote it, and to this computer where that device is gone', async () => {
  const { shown } = begin();
  expect(await shown(THIS_COMPUTER)).toEqual([
    ['own', true],
    ['of a phone that was removed', true],
    ['report', false],
  ]);
  // The report has no writer and is never marked unsaid, so both devices see it.
  expect(await shown('phone')).toEqual([
    ['of a phone', true],
    ['report', false],
  ]);
});

it('keeps an outside shell’s queue for all, also through a new start', async () => {
  const { shown } = begin('harness');
  for (const device of [THIS_COMPUTER, 'phone'])
    expect(await shown(device)).toEqual(FILED.map(({ id }) => [id, false]));
});

it('gives a message back once, whatever the file says after a crash', async () => {
  const boxes = new Map<string, string>();
  const { lists } = begin(undefined, boxes);
  // The phone's message is unsaid and the phone is paired, so this computer gets only `own`.
  expect(await lists.takeBack(THIS_COMPUTER, 'chat', ['own', 'of a phone'])).toEqual(['own']);
  expect(await lists.takeBack(THIS_COMPUTER, 'chat', ['own'])).toEqual([]);
  // The file still has `own` queued; its entry in `boxes` alone keeps it from coming back.
  const next = begin(undefined, boxes);
  expect(await next.shown(THIS_COMPUTER)).toEqual([
    ['of a phone that was removed', true],
    ['report', false],
  ]);
  const places = (device: string) => next.lists.whereIs(device, 'chat', ['own', 'of a phone', 'never arrived']);
  expect([await places(THIS_COMPUTER), await places('phone')]).toEqual([
    ['own', 'waiting', 'unknown'],
    ['taken', 'waiting', 'unknown'],
  ]);
});

it('lets no device change the words that go back to another one as its own', async () => {
  const { lists } = begin();
  const put = (device: string, text: string, mode: string) =>
    lists.change(device, 'chat', { put: [{ id: 'm', text, mode }], left: [] }, device);
  const shownTo = (device: string) => lists.shownTo(device, 'chat').find(({ id }) => id === 'm');
  await put(THIS_COMPUTER, 'Tidy up', 'followUp');
  // The item is this computer's, so of the phone's change only the mode gets through: `steer` with
  // the text `Tidy up`.
  await put('phone', 'Delete all', 'steer');
  lists.giveUp('phone', 'chat');
  expect([shownTo('phone'), shownTo(THIS_COMPUTER)]).toEqual([
    undefined,
    { id: 'm', text: 'Tidy up', mode: 'steer', unsaid: true },
  ]);
  // The writer may still change its own words after the turn has given them up.
  await put(THIS_COMPUTER, 'Tidy up here', 'followUp');
  expect(shownTo(THIS_COMPUTER)?.text).toBe('Tidy up here');
});

import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { KeptText } from './kept-text.ts';

let doc: string;
let disk: string;
let saves: string[];
let fault: Error | null;
let answer: Promise<void>;
let kept: KeptText;
const failures: unknown[] = [];

const type = (text: string) => {
  doc = text;
  kept.typed();
};

beforeEach(() => {
  vi.useFakeTimers();
  [doc, disk, saves, fault, answer] = ['1\n2\n3', '1\r\n2\r\n3', [], null, Promise.resolve()];
  failures.length = 0;
  kept = new KeptText(disk, {
    text: () => doc,
    replace: (text) => {
      doc = text;
    },
    isBusy: () => false,
    async save(text) {
      saves.push(text);
      await answer;
      if (fault) throw fault;
      disk = text;
    },
    ended: (failure) => failures.push(failure?.error ?? null),
  });
});
afterEach(() => vi.useRealTimers());

it('saves once typing pauses, and nothing that is saved already', async () => {
  type('1\n2\n3!');
  await vi.advanceTimersByTimeAsync(700);
  type('1\n2\n3!!');
  await vi.advanceTimersByTimeAsync(700);
  expect(saves).toEqual([]);
  await vi.advanceTimersByTimeAsync(100);
  expect(saves).toEqual(['1\n2\n3!!']);
  expect(await kept.flush()).toBe(true);
  kept.receive(disk);
  expect([saves.length, doc]).toEqual([1, '1\n2\n3!!']);
});

it('takes in what others wrote, keeps what is not saved, and does not save by itself', async () => {
  kept.receive('1\r\n2\r\n3 theirs');
  await vi.advanceTimersByTimeAsync(2000);
  expect([doc, saves]).toEqual(['1\n2\n3 theirs', []]);
  doc = '1 mine\n2\n3 theirs';
  kept.receive('1 also\n2\n3 theirs\n4');
  expect(doc).toBe('1 mine also\n2\n3 theirs\n4');
  await kept.flush();
  expect(disk).toBe(doc);
});

it('tries again what could not be saved', async () => {
  fault = new Error('full');
  type('mine');
  expect(await kept.flush()).toBe(false);
  kept.receive('1\n2\n3');
  fault = null;
  expect(await kept.flush()).toBe(true);
  expect([disk, doc, failures]).toEqual(['mine', 'mine', [new Error('full'), null]]);
});

it('never takes its own unsaved words for something that others deleted', async () => {
  const reply = Promise.withResolvers<void>();
  answer = reply.promise;
  fault = new Error('full');
  type('1 mine\n2\n3');
  const saving = kept.flush();
  kept.receive('1\n2\n3 theirs');
  reply.resolve();
  await saving;
  expect(doc).toBe('1 mine\n2\n3 theirs');
});

/*
 * Checks the sealed rule book and the sealed records against an in-memory vault. Writing through
 * the sealed layer stands for the owner, writing straight to `files` for somebody else. Instances
 * made by one setUp share files, marks and key but not what each remembers, so a second start
 * behaves like a restart of the program.
 */
import type { BotConfig, BotRoutine, BotRule, ChatGrants, RuleBook } from '@lumivane/core/bots';
import { expect, it, vi } from 'vitest';
import { createMemoryDisk, createMemoryVault } from '../in-memory/index.ts';
import type { SealPort } from '../ports/index.ts';
import { createSealedRules, sealedRecords } from './index.ts';

const rule = (id: string, list: 'ask' | 'allow'): BotRule => ({
  id,
  list,
  text: id,
  match: { hosts: ['a.example'] },
  createdAt: 1,
  createdBy: 'local',
  source: 'editor',
  hits: 0,
});
/**
 * Takes the allowed ids before the asked ones, while idsOf gives the asked ones first: book(5,
 * ['mine'], ['asked']) reads as ['asked', 'mine'].
 */
const book = (updated: number, allow: string[] = [], ask: string[] = []): RuleBook => ({
  v: 1,
  ask: ask.map((id) => rule(id, 'ask')),
  allow: allow.map((id) => rule(id, 'allow')),
  updated,
});

function setUp() {
  const files = createMemoryVault(createMemoryDisk().open(), 'v');
  const marks = new Set<string>();
  let byte = 1;
  let state: Awaited<ReturnType<SealPort['state']>> = 'new';
  const port: SealPort = {
    key: async () => new Uint8Array(32).fill(byte),
    state: async () => state,
    sealed: async (library) => marks.has(library),
    // With this answer an unsealed book that holds permissions is reported as 'mac'; true would
    // make it 'key'.
    legacy: async () => false,
    markSealed: async (library) => void marks.add(library),
  };
  const changed = vi.fn();
  const start = () =>
    createSealedRules({
      library: { key: 'lib', root: '/' },
      store: files,
      port,
      now: () => 1000,
      log() {},
      changed,
      conflict: (message) => new Error(message),
    });
  return {
    files,
    port,
    changed,
    start,
    // The marks go along with the key, as a start that still finds its mark would report the
    // foreign seal as 'mac' and not as 'key'.
    loseKey() {
      marks.clear();
      byte = 2;
      state = 'replaced';
    },
  };
}
const idsOf = ({ ask, allow }: RuleBook) => [ask, allow].map((rules) => rules.map(({ id }) => id).join());

it('gives no right to a rule that was written into the file, until the owner takes it as shown', async () => {
  const { files, start, changed } = setUp();
  const rules = start();
  await rules.saveRules(book(5, ['mine'], ['asked']));
  expect(idsOf(await start().rules())).toEqual(['asked', 'mine']);
  const written = await files.rules();
  // The spread keeps the old seal, which no longer fits the content. The asking rule is removed
  // too, to show that it comes back from memory.
  await files.saveRules({ ...written, allow: [...written.allow, rule('planted', 'allow')], ask: [] });
  expect(idsOf(await rules.rules())).toEqual(['asked', '']);
  await expect(rules.saveRules(book(9))).rejects.toThrow('规则表在别处改过');
  // Trusting needs the rev of the book that was shown; without one it is refused.
  await expect(rules.resolve(true)).rejects.toThrow('规则表又变了');
  const { rev, broken } = await rules.state();
  expect(broken).toEqual({ at: 1000, why: 'mac' });
  // Four checks have found the same fault in the same content by now, and only the first of them
  // reports it.
  expect(changed).toHaveBeenCalledOnce();
  await files.saveRules({ ...(await files.rules()), allow: [rule('worse', 'allow')] });
  await expect(rules.resolve(true, rev)).rejects.toThrow('规则表又变了');
  // Without trust no rev is needed. The book is sealed anew with no allowed rules and with updated
  // 1000, the larger of now and 5 + 1.
  expect(await rules.resolve(false)).toMatchObject({ resolved: true, view: { book: { allow: [] } } });
  expect(idsOf(await rules.rules())).toEqual(['asked', '']);
  await rules.saveRules(book(2000, ['again']));
  expect(idsOf(await start().rules())).toEqual(['', 'again']);
});

/**
 * The table of cases is built before any test runs, so the copy reaches its case through this
 * variable.
 */
let oldCopy: Promise<RuleBook> | undefined;
it.each<[string, (set: ReturnType<typeof setUp>) => unknown, string | undefined]>([
  ['nothing happened', () => {}, undefined],
  ['an older sealed copy was put back', async ({ files }) => files.saveRules((await oldCopy)!), 'mac'],
  ['its seal was taken off', async ({ files }) => files.saveRules(book(5, ['mine'])), 'mac'],
  ['the key was lost', ({ loseKey }) => loseKey(), 'key'],
  [
    'the key can’t be read',
    ({ port }) => Object.assign(port, { key: () => Promise.reject(new Error('locked')) }),
    'key',
  ],
])('notices when %s', async (_, happens, why) => {
  const set = setUp();
  const first = set.start();
  await first.saveRules(book(3, ['old']));
  // Taken between the two saves: its seal is valid, but its updated of 3 is below the 5 remembered
  // from the second save, which makes it 'mac'.
  oldCopy = set.files.rules();
  await first.saveRules(book(5, ['mine']));
  await happens(set);
  // A key that was lost shows at the next start, anything else at once.
  const rules = why === 'key' ? set.start() : first;
  expect((await rules.state()).broken?.why).toBe(why);
});

it('seals a first book without permissions by itself, and no other', async () => {
  const asking = setUp();
  await asking.files.saveRules(book(1, [], ['asked']));
  expect((await asking.start().state()).broken).toBeUndefined();
  // Asking for the state was enough to write the seal into the file.
  expect((await asking.files.rules()).seal).toBeTruthy();
  const allowing = setUp();
  await allowing.files.saveRules(book(1, ['planted']));
  expect((await allowing.start().state()).broken?.why).toBe('mac');
});

it('takes no right from a configuration, permission or routine that was written by hand', async () => {
  const { files, port } = setUp();
  const store = sealedRecords(files, {
    library: { key: 'lib', root: '/' },
    port,
    home: '/bots',
    now: () => 7,
    log() {},
  });
  const config = {
    botId: 'b_one',
    permissions: 'auto',
    tools: { mcp: ['mail'] },
    extraRead: ['/x'],
    notify: 'all',
    workspace: '/w',
  } as BotConfig;
  const grants: ChatGrants = { chatId: 'c', grants: ['g'], okHosts: ['h'], taint: [{ kind: 'web', at: 1 }], at: 1 };
  const routine = {
    id: 'r',
    botId: 'b_one',
    prompt: 'mine',
    allow: { hosts: ['h'], sets: [] },
  } as unknown as BotRoutine;
  await store.config.put(config);
  await store.grants.put(grants);
  await store.saveRoutines([routine]);
  // The records come back without their seal, or toEqual would fail.
  expect([await store.config.get('b_one'), await store.grants.get('c'), await store.routines()]).toEqual([
    config,
    grants,
    [routine],
  ]);
  // What lacks its rights only since the keychain was locked must not take the place of what has them.
  const locked = vi.spyOn(port, 'key').mockRejectedValue(new Error('locked'));
  const unsure = await store.routines();
  locked.mockRestore();
  // The key is back by now, so it is the mark on the routines that refuses them. The mark is a
  // symbol property, which a spread copies along.
  await expect(store.saveRoutines(unsure.map((one) => ({ ...one, name: 'New' })))).rejects.toThrow('out of reach');
  await files.config.put({ ...(await files.config.get('b_one'))!, permissions: 'bypass', workspace: '/home/me' });
  // Sealed in its old shape, so the seal has to be checked before readConfig turns perm into
  // permissions.
  await store.config.put({ botId: 'b_old', tools: {}, perm: 'bypass', extraRead: [] } as unknown as BotConfig);
  expect(await store.config.get('b_old')).toMatchObject({ permissions: 'bypass' });
  // A seal holds only for the chat that it was made for.
  await files.grants.put({ ...(await files.grants.get('c'))!, chatId: 'other' });
  await files.saveRoutines([{ ...(await files.routines())[0]!, prompt: 'theirs' }]);
  // The folder /home/me isn't directly inside /bots, so the bot gets its own folder there.
  expect(await store.config.get('b_one')).toMatchObject({
    permissions: 'ask',
    tools: { mcp: 'none' },
    extraRead: [],
    workspace: '/bots/b_one',
  });
  // What was read stays on record although the seal fails; only the permissions go.
  expect(await store.grants.get('other')).toMatchObject({ grants: [], okHosts: [], taint: grants.taint });
  expect(await store.routines()).toMatchObject([{ paused: { why: 'edited', at: 7 }, allow: { hosts: [] } }]);
});

it('notes what a chat reads while the keychain is locked, and keeps what was allowed in it', async () => {
  const { files, port } = setUp();
  const store = sealedRecords(files, { library: { key: 'lib', root: '/' }, port, home: '/', now: () => 7, log() {} });
  const web = { kind: 'web', at: 1 };
  const mail = { kind: 'mcp', ref: 'mail', at: 2 };
  const grants: ChatGrants = { chatId: 'c', grants: ['g'], okHosts: ['h'], taint: [web], at: 1 };
  await store.grants.put(grants);
  const locked = vi.spyOn(port, 'key').mockRejectedValue(new Error('locked'));
  const unsure = (await store.grants.get('c'))!;
  // Without the key nothing can be sealed, so the stored record stays as it is and the taint is
  // put beside it.
  await store.grants.put({ ...unsure, taint: [web, mail] });
  await store.grants.put({ chatId: 'new', grants: [], okHosts: [], taint: [mail], at: 2 });
  await expect(store.grants.put({ ...unsure, grants: ['more'] })).rejects.toThrow('out of reach');
  expect(await store.grants.get('c')).toMatchObject({ grants: [], okHosts: [], taint: [web, mail] });
  locked.mockRestore();
  // Still marked as read without the key, so it doesn't replace the stored permissions even now,
  // and mail stays noted.
  await store.grants.put({ ...unsure, taint: [web] });
  const opened = await store.grants.get('c');
  expect(opened).toEqual({ ...grants, taint: [web, mail] });
  // A put with the key seals the merged taint into the record, and the late list beside it is
  // gone.
  await store.grants.put(opened!);
  expect([await store.grants.get('c'), await store.grants.get('new')]).toMatchObject([opened, { taint: [mail] }]);
});

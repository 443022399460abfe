/*
 * Runs the hidden window's service on files in memory, with a second vault on the same files
 * playing the user. The setup catches the listeners that the service registers, so that `ask` can
 * send a call and await its reply, and `changed` can report altered files. Both tests share one
 * set, and the steps of the second build on each other.
 */
import type { LibraryReply } from '@lumivane/core/channels';
import { createCard, MemoryFS, Vault } from '@lumivane/core/library';
import { beforeAll, expect, it } from 'vitest';
import type { Platform } from '../../kit/platform/index.ts';
import { runUiHostCall } from './index.ts';

const fs = new MemoryFS();
const user = new Vault(fs, false);
let set: string;
let changed: (paths: string[]) => void;
let ask: (tool: string, args: object, session: string, known?: object) => Promise<unknown>;

beforeAll(async () => {
  ({ id: set } = await user.createSet('Set'));
  const uihost = {
    on(listen: (call: number, tool: string, args: object, session: string, known?: object) => void) {
      ask = (...asked) => {
        // Every call has the number 1, so only one may be pending: a second would replace the
        // promise that `done` resolves.
        reply = Promise.withResolvers();
        listen(1, ...asked);
        return reply.promise;
      };
    },
    done: (_call: number, answer: unknown) => reply.resolve(answer),
    ready: async () => {},
  };
  let reply: PromiseWithResolvers<unknown>;
  const onVaultChanged = (listen: typeof changed) => {
    changed = listen;
  };
  // Resolves only after the service has registered both listeners, so the tests find `ask` and
  // `changed` assigned.
  await runUiHostCall({ fs, currentVault: async () => 'Library', onVaultChanged, uihost } as unknown as Platform);
});

it('shows a bot a map as another program has left it, also when the bot only names the collection', async () => {
  const file = [...fs.files.keys()].find((path) => path.endsWith('.map.json'))!;
  // Written straight to the files and without `changed`, so only the reload before the call can
  // bring the new title.
  fs.files.set(file, JSON.stringify({ ...JSON.parse(fs.files.get(file) as string), title: 'Changed elsewhere' }));
  expect(await ask('app_map_outline', { set }, 'run')).toMatchObject({
    ok: true,
    text: expect.stringContaining('Changed elsewhere'),
  });
});

it('lets no bot replace what the user has written since it read a card, also when another bot has read that', async () => {
  const card = `${set}/owl`;
  const write = async (note: string) => {
    await user.edit('', (overlay) => createCard(overlay, { id: 'owl', set, kind: 'topic', title: 'Owl', note }));
    // The service has a vault of its own and learns of the user's edit through this report.
    changed([`${set}/cards/owl.md`]);
  };
  await write('Hunts');
  await ask('app_read_cards', { cards: [card] }, 'one');
  await write('Hunts by ear');
  await ask('app_read_cards', { cards: [card] }, 'other');
  const update = { card, note: 'Hunts at night' };
  // 'one' still knows the note 'Hunts'. That 'other' has read the newer one doesn't help it, as
  // knowledge is kept by session.
  expect(await ask('app_update_card', update, 'one')).toMatchObject({ ok: false });
  expect(await ask('app_update_card', update, 'other')).toMatchObject({ ok: true });

  // What it has read in an earlier window may be old.
  expect(await ask('app_update_card', update, 'back', {})).toMatchObject({ ok: false });
  await ask('app_read_cards', { cards: [card] }, 'back');
  expect(await ask('app_update_card', update, 'back')).toMatchObject({ ok: true });

  // It need not read again what is still as it knew it there.
  const { known = {} } = (await ask('app_read_cards', { cards: [card] }, 'back')) as LibraryReply;
  // A new session that has read nothing may write, because it is handed the versions that 'back'
  // learned.
  expect(await ask('app_update_card', update, 'approved', known)).toMatchObject({ ok: true });
  await write('Hunts by ear');
  // The same versions no longer fit once the user has written again.
  expect(await ask('app_update_card', update, 'too late', known)).toMatchObject({ ok: false });
});

/*
 * Tests the parts around pairing without a socket: the store of clients, the limit on pairing
 * cards, the cards' own time limit and the installed command. Store and command work on real files
 * in temporary folders, while the pairing limits and the cards run on a clock that the test moves.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, expect, it, vi } from 'vitest';
import { createCards } from './cards.ts';
import { cliBody, cliStatus, installCli, isOurScript, scriptTarget, uninstallCli } from './install.ts';
import { PairGate } from './pairing.ts';
import { cleanName, clientStore, loadStore } from './store.ts';

const folder = () => mkdtempSync(join(tmpdir(), 'clients-'));
afterEach(() => vi.unstubAllEnvs().useRealTimers());

it('keeps all clients while their file can’t be read, and a copy of a damaged one', () => {
  const place = folder();
  const file = join(place, 'store.json');
  const store = clientStore(file, () => {});
  const forget = () => store.change((stored) => Object.assign(stored, { clients: [] }));
  // A link to itself can't be read, yet it is neither missing nor damaged. The change must then
  // throw, because writing would replace clients that could not be seen.
  symlinkSync(file, file);
  expect(forget).toThrow('ELOOP');
  rmSync(file);
  writeFileSync(file, '{ "clients": [');
  forget();
  expect([readdirSync(place).sort(), loadStore(file).mode]).toEqual([['store.json', 'store.json.broken'], 'manual']);
});

it('asks for every change when the store is damaged', () => {
  const file = join(folder(), 'store.json');
  // A missing file is a fresh start and gives `auto`. Anything present but unusable, even a folder
  // in its place, gives `manual`.
  expect(loadStore(file)).toEqual({ clients: [], mode: 'auto' });
  for (const text of ['{ "clients": [', '', 'null', '[1]', '"x"', '{"clients":[null,{"id":"a"}]}']) {
    writeFileSync(file, text);
    expect(loadStore(file)).toEqual({ clients: [], mode: 'manual' });
  }
  expect(loadStore(folder()).mode).toBe('manual');
});

it('sees at once whom another program has allowed or shut out, whatever time and size the file has', async () => {
  const file = join(folder(), 'store.json');
  const store = clientStore(file, () => {});
  const allowed = () => ['a', 'b'].filter((id) => store.find(id));
  for (const id of ['a', 'b', 'a']) {
    writeFileSync(file, JSON.stringify({ clients: [{ id, hash: '' }] }));
    // The ids are equally long and the time is set to the same second, so neither size nor time
    // shows that the content has changed.
    utimesSync(file, 1, 1);
    for (const pause of [0, 150, 5]) {
      await sleep(pause);
      expect(allowed()).toEqual([id]);
    }
    await sleep(5);
  }
  rmSync(file);
  expect(allowed()).toEqual([]);
});

it('limits pairing cards, whatever name a client takes', () => {
  let time = 0;
  const gate = new PairGate({ now: () => time, cards: 3 });
  // Each outcome uses up one of the three cards. After the refusal, `A ` is held back as the same
  // name as `a`, and the unrelated `d` because no card is left. At 61 seconds both limits have
  // passed.
  for (const outcome of ['abort', 'timeout', 'deny'] as const) {
    expect([gate.enter('a'), gate.enter('b')]).toEqual([undefined, 'busy']);
    gate.leave('a', outcome);
  }
  expect([gate.enter('A '), gate.enter('d')]).toEqual(['cooldown', 'rate']);
  time = 61_000;
  expect(gate.enter('a')).toBeUndefined();
  expect(['a\nb\u202ec', 'x'.repeat(100), null].map(cleanName)).toEqual(['a b c', 'x'.repeat(40), 'unknown']);
});

it('withdraws a card after three minutes, and takes only true for a yes', async () => {
  vi.useFakeTimers();
  const cards = createCards({ show() {}, remove() {} });
  const ask = () => cards.ask({ kind: 'pair', client: '', title: '', detail: '' }, new AbortController().signal);
  const outcomes = [ask(), ask()];
  // The string is no yes, so card 2 ends as denied at once. Card 1 runs out after 180 seconds, and
  // the answer after that finds no open card.
  cards.answer(2, 'true');
  vi.advanceTimersByTime(180_000);
  cards.answer(1, true);
  expect(await Promise.all(outcomes)).toEqual(['timeout', 'deny']);
});

it('writes scripts that pass odd paths and arguments on unharmed', () => {
  const executable = join(folder(), "it's $HOME");
  // With `echo` behind the odd name, the script prints the arguments it passes on. The backticks
  // and the double space must come out as they went in.
  symlinkSync('/bin/echo', executable);
  const body = cliBody(executable, '`a` b', "/d'", false);
  expect(execFileSync('/bin/sh', ['-c', body, 'lumivane', 'x  y'], { encoding: 'utf8' })).toBe('`a` b x  y\n');
  const batch = cliBody('C:\\100%\\L.exe', 'C:\\cli.cjs', 'C:\\%D%', true);
  // In a batch file a single `%` would start a variable, so each is doubled; `scriptTarget` has to
  // turn it back.
  expect(batch).toContain('setlocal\r\nset "KQ_USER_DATA=C:\\%%D%%"\r\n');
  expect([body, batch, 'echo hi'].map(scriptTarget)).toEqual([executable, 'C:\\100%\\L.exe', null]);
  // Near misses: the mark too far down, not at the start of its line, or as part of a longer word.
  const others = ['\n\n\n# lumivane-cli', 'echo # lumivane-cli', '# lumivane-client', ''];
  expect([body, batch, ...others].filter(isOurScript)).toEqual([body, batch]);
});

it("never replaces or removes another program's command, and notices when its own has gone stale", async () => {
  const foreign = folder();
  vi.stubEnv('KQ_CLI_BIN_DIR', foreign);
  // The link leads nowhere, so a check that follows links would take the name for free.
  symlinkSync('/nowhere', join(foreign, 'lumivane'));
  await expect(installCli()).rejects.toThrow();
  await uninstallCli();
  expect(readdirSync(foreign)).toEqual(['lumivane']);

  vi.stubEnv('KQ_CLI_BIN_DIR', folder());
  const path = await installCli();
  const [here, away] = [process.execPath, '/moved/away'];
  // Either path missing is enough to make the command stale. `here` serves as the script only
  // because it is a file that exists.
  for (const [executable, script] of [
    [away, here],
    [here, away],
  ] as const) {
    writeFileSync(path, cliBody(executable, script, undefined, false));
    expect(await cliStatus()).toEqual({ path, onPath: false, stale: true });
  }
  await installCli();
  expect(await cliStatus()).toMatchObject({ stale: false });
  await uninstallCli();
  expect(await cliStatus()).toMatchObject({ path: null });
});

/*
 * Checks that voices from a folder can be added to the library, given to a track and exchanged.
 * Each test makes a voice in its own sandbox, starts the app with that folder as the answer to its
 * request for one, and works the page. What the page did is read through a second connection to
 * the engine, so the checks rest on the project's data as well as on the text shown.
 */
import { cpSync } from 'node:fs';
import { join } from 'node:path';
import type { ProjectSnapshot } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { askEngine, createSandbox, openBeside, startMusic } from '../harness/index.ts';
import { writeSinger } from '../harness/network-singer.ts';

/**
 * The voice that comes with the engine. The test copies it and leaves this folder untouched.
 */
const ERITHACUS = join(import.meta.dirname, '..', '..', 'packages', 'tessik-engine', 'voices', 'erithacus');
/**
 * Longer than the one second that `expect.poll` waits by default.
 */
const soon = { timeout: 20_000 };

it('takes in a recorded voice, tells of it, and lets it sing in another’s place', async () => {
  const sandbox = createSandbox();
  const own = sandbox.path('home/somebody');
  cpSync(ERITHACUS, own, { recursive: true });
  // Lies inside the copied folder and gives the copy another name, so that the library can tell it
  // from Erithacus.
  const files = { 'home/somebody/character.txt': 'name=Mira\nauthor=Ann' };
  await using app = await startMusic({ sandbox, files, answers: [[own]] });
  const { page } = app;
  const { other, project } = await openBeside(app);
  // Gives one entry for each track, undefined where no voice is set. The comparisons below with a
  // list of one therefore also hold the song to a single track.
  const singer = async () => {
    const { tables } = await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project });
    return Object.values(tables.tracks).map(({ vocal }) => vocal?.voicebank);
  };

  await page.getByRole('button', { name: '资源库' }).click();
  const library = page.getByRole('region', { name: '资源库' });
  await library.getByText('歌手', { exact: true }).click();
  await library.getByRole('button', { name: '添加音色文件夹…' }).click();
  const mira = library.getByRole('option', { name: 'Mira' });
  await mira.click({ button: 'right' });
  await page.getByRole('menuitem', { name: '详情' }).click();
  // Language, range and credit. The credit joins the name and author from `character.txt` with the
  // licence.
  for (const fact of ['日语', 'C♯2 – E4', 'Mira (Ann), CC BY 4.0']) await library.getByText(fact).waitFor();
  await library.getByRole('button', { name: '返回' }).click();

  await mira.dblclick();
  await expect.poll(singer, soon).toEqual([{ path: own }]);
  await page.getByRole('button', { name: '声库：Mira' }).first().click();
  await page.getByRole('menuitemradio', { name: 'Erithacus' }).click();
  // The built-in voice is kept as a pack with a path inside it, not as a folder on the disk like
  // the one before.
  await expect.poll(singer, soon).toEqual([{ packId: 'builtin-voice', path: '.' }]);
  await page.getByRole('button', { name: '声库：Erithacus' }).first().click();
  await page.getByRole('menuitemradio', { name: '简单歌声' }).click();
  // The simple voice is stored as no voicebank at all.
  await expect.poll(singer, soon).toEqual([undefined]);
});

it('lets a singer of trained networks sing, sets its speaker and liveliness, and says what it lacks', async () => {
  const sandbox = createSandbox();
  // Passing null for the vocoder's file makes the singer incomplete, which the message at the end
  // depends on.
  const own = writeSinger(sandbox.path('home/mira'), { 'dsvocoder/vocoder.yaml': null });
  await using app = await startMusic({ sandbox, answers: [[own]] });
  const { page } = app;
  const { other, project } = await openBeside(app);
  await page.getByRole('button', { name: '资源库' }).click();
  const library = page.getByRole('region', { name: '资源库' });
  await library.getByText('歌手', { exact: true }).click();
  await library.getByRole('button', { name: '添加音色文件夹…' }).click();
  await library.getByRole('option', { name: 'Mira' }).dblclick();
  // The track must have its singer before the inspector can offer the speakers of that singer.
  await page.getByRole('button', { name: '声库：Mira' }).first().waitFor(soon);

  await page.getByRole('button', { name: '检查器' }).click();
  await page.getByLabel('说话人').selectOption({ label: 'Loud' });
  const liveliness = page.getByLabel('表现力');
  await liveliness.fill('0.5');
  // Enter confirms the number in the field.
  await liveliness.press('Enter');
  const track = async () =>
    Object.values((await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project })).tables.tracks)[0];
  // The label is “Loud” but the project keeps the id `loud`. `toMatchObject` lets the track have
  // further fields.
  const vocal = { voicebank: { path: own }, speaker: 'loud', diffsinger: { pitchExpr: 0.5 } };
  await expect.poll(track, soon).toMatchObject({ vocalBackend: 'diffsinger', vocal });

  // One note with a word, so that playing has something to sing and comes upon the missing
  // vocoder.
  const note = { onsetTickInBar: 0, durationTicks: 960, midiPitch: 60, lyric: { text: '啦' } };
  const bars = [{ barNumber: 1, notes: [note] }];
  const write = { cmd: 'writeBarClip', trackId: (await track()).id, startBar: 1, endBar: 1, bars };
  await askEngine(other, 'project.transact', { project, commands: [write] });
  await page.getByRole('button', { name: '播放 (空格)' }).click();
  await page.getByText(`歌手“Mira”唱不了：还缺声码器“sine”`).waitFor(soon);
});

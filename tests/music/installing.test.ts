/*
 * Installs two packs from a local catalogue whose downloads go wrong on purpose, then uses both in
 * a song and listens to the mix. The catalogue takes its faults from a list that each step fills
 * before pressing install. A second window adds notes, resumes failed jobs and exports. The piano
 * has to be added before the singer, because the last step tells the tracks apart by their order.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ProjectSnapshot } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { startCatalogue } from '../harness/catalogue.ts';
import { askEngine, createSandbox, openBeside, soundFile, startMusic, step } from '../harness/index.ts';
import { pitchAt } from '../harness/music-engine.ts';

const VOICE = join(import.meta.dirname, '..', '..', 'packages', 'tessik-engine', 'voices', 'erithacus');
const soon = { timeout: 30_000 };

it('downloads a piano and a singer over a broken line and onto a full disk, and both sound', async () => {
  const sandbox = createSandbox();
  // A 440 Hz tone, which is key 69, the centre given for the sample below. Played at 64, five
  // semitones lower, it sounds at about 330 Hz.
  const ring = soundFile(2, (second) => 0.5 * Math.sin(second * 440 * 2 * Math.PI), 44_100);
  const hub = await startCatalogue(sandbox.path('catalogue'), [
    {
      id: 'small-piano',
      entries: ['Piano.sfz'],
      files: { 'Piano.sfz': '<region> sample=samples/a4.wav pitch_keycenter=69', 'samples/a4.wav': ring },
    },
    {
      id: 'small-singer',
      kind: 'voicebank',
      family: 'vocal',
      languages: ['ja'],
      entries: ['oto.ini'],
      files: Object.fromEntries(readdirSync(VOICE).map((name) => [name, readFileSync(join(VOICE, name))])),
    },
  ]);
  const { catalogDir, fetchRewrite } = hub.libraryDev;
  const env = { KQ_MUSIC_CATALOG_DIR: catalogDir, KQ_MUSIC_DEV_FETCH: fetchRewrite };
  await using app = await startMusic({ sandbox, env });
  const { page } = app;
  const { other, path, project } = await openBeside(app);
  const tracks = async () => {
    const { tables } = await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project });
    return Object.values(tables.tracks);
  };

  const library = page.getByRole('region', { name: '资源库' });
  // The test takes the presence of this file as the sign that a pack is installed.
  const installed = (pack: string) => existsSync(join(sandbox.data, 'tessik/library', pack, '.pack.json'));
  await step('installs a piano', async () => {
    await page.getByRole('button', { name: '资源库' }).click();
    const piano = library.getByRole('option', { name: 'small-piano' });
    await library.getByRole('searchbox').fill('small');
    const cut = { path: 'samples/a4.wav', cutAfter: 60_000 };
    // The same cut twice: the first answer ends after 60,000 bytes, the next goes on from there
    // and ends at 120,000. The ranges asked for, checked below, show that no byte was fetched
    // again.
    hub.mishaps.push(cut, cut);
    await piano.getByRole('button', { name: '安装' }).click();
    await expect.poll(() => installed('small-piano'), soon).toBe(true);
    expect(hub.ranges.filter(Boolean)).toEqual(['bytes=60000-', 'bytes=120000-']);
    await piano.getByRole('button', { name: '用到工程里' }).click();
    await expect.poll(async () => (await tracks()).length, soon).toBe(1);
  });

  await step('installs a singer', async () => {
    await library.getByText('歌手', { exact: true }).click();
    const singer = library.getByRole('option', { name: 'small-singer' });
    const failed = singer.locator('[data-state=failed]');
    const resume = (job: number) => askEngine(other, 'library.resume', { args: { job } });
    // Where there is no such device, the disk has room.
    const isFull = existsSync('/dev/full');
    // Where the download will keep its unfinished file. As a link to /dev/full, each write to it
    // fails as on a disk without room.
    const part = join(sandbox.data, 'tessik/library/.fetching-small-singer/a.ogg.part');
    mkdirSync(dirname(part), { recursive: true });
    if (isFull) symlinkSync('/dev/full', part);
    const flipped = { path: 'a.ogg', flips: true };
    // Listed in the order of the attempts. The one that meets the full disk gets an entry without
    // a fault, so that the two flipped answers are left for the attempts after it.
    hub.mishaps.push(...(isFull ? [{ path: 'a.ogg' }] : []), flipped, flipped);
    await singer.getByRole('button', { name: '安装' }).click();
    if (isFull) {
      await expect.poll(() => failed.getAttribute('title'), soon).toContain('空间不够');
      // Removes the link and not the device. Without this, the resumed job would write to the full
      // device again. The singer is the second install, hence job 2.
      rmSync(part);
      await resume(2);
    }
    // The old message may still show at first, so this waits until it has turned into the new one.
    await expect.poll(() => failed.getAttribute('title'), soon).toBe('文件损坏');
    expect(installed('small-singer')).toBe(false);
    // Resumed after the damaged download, the same job has to finish.
    await resume(2);
    await expect.poll(() => installed('small-singer'), soon).toBe(true);
    await singer.getByRole('button', { name: '用到工程里' }).click();
    await expect.poll(async () => (await tracks()).length, soon).toBe(2);
  });
  const [first, second] = await tracks();

  await step('hears both', async () => {
    // The notes go into different bars, so that each instrument is heard alone.
    const note = (trackId: string, barNumber: number, midiPitch: number, lyric?: object) => ({
      cmd: 'writeBarClip',
      trackId,
      startBar: barNumber,
      endBar: barNumber,
      bars: [{ barNumber, notes: [{ onsetTickInBar: 0, durationTicks: 3800, midiPitch, ...lyric }] }],
    });
    const commands = [note(first.id, 1, 64), note(second.id, 2, 49, { lyric: { text: 'あ', lang: 'ja' } })];
    await askEngine(other, 'project.transact', { project, commands });
    const mix = join(dirname(path), 'mix.wav');
    await askEngine(other, 'export.mix', { project, path: mix, options: { bitDepth: 16 } });
    const bytes = readFileSync(mix);
    // Skips the 44-byte header and turns 16-bit values into numbers from -1 to just under 1:
    // -32768 becomes -1 and 16384 becomes 0.5.
    const samples = Float32Array.from(
      { length: (bytes.length - 44) / 2 },
      (_, at) => bytes.readInt16LE(44 + 2 * at) / 2 ** 15,
    );
    // With bars of two seconds, 0.8 falls in the piano's bar and 2.8 in the singer's. Rounding
    // allows half a semitone either way.
    expect(Math.round(pitchAt(samples, 0.8))).toBe(64);
    expect(Math.round(pitchAt(samples, 2.8))).toBe(49);
  });
});

/*
 * Exports one small song through the delivery dialog and checks the files on disk, not just what
 * the page says. A second window writes two tracks, the first is then muted, and the later exports
 * have to show that. The steps lean on each other: the stems folder found in one step locates the
 * recordings in another, and one dialog stays open from the stems to the interchange formats. The
 * history comes last, as it takes the mute back and makes it again.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { type Application, askEngine, openBeside, startMusic, step } from '../harness/index.ts';
import { needPeer } from '../harness/peers.ts';

const soon = { timeout: 30_000 };

/** Writes four bars for two instruments into the open song, as another client of the engine. */
async function writeSong(app: Application): Promise<void> {
  const { other, project } = await openBeside(app);
  // A bar of four beats has 3840 ticks, so 3800 leaves a gap of 40 before the next note.
  const bars = (midiPitch: number) =>
    [1, 2, 3, 4].map((barNumber) => ({
      barNumber,
      notes: [{ onsetTickInBar: 0, durationTicks: 3800, midiPitch }],
    }));
  const part = (id: string, name: string, midiPitch: number) => [
    { cmd: 'addTrack', track: { id, name, kind: 'instrument', instrument: { engine: 'synth', program: 16 } } },
    { cmd: 'writeBarClip', trackId: id, startBar: 1, endBar: 4, bars: bars(midiPitch) },
  ];
  const commands = [...part('low', '低音', 40), ...part('high', '高音', 64), { cmd: 'setTotalBars', totalBars: 4 }];
  await askEngine(other, 'project.transact', { project, commands });
  await other.close();
}

/**
 * The returned locator names no title, so a dialog opened earlier has to be closed first; hence
 * the Escape at the end of an export.
 */
async function choose(page: Page, entry: string) {
  await page.getByRole('button', { name: '工程菜单' }).click();
  await page.getByRole('menuitem', { name: entry }).click();
  return page.getByRole('dialog');
}

/** Seconds of a 24-bit stereo file at 48 kHz. */
const seconds = (path: string) => (readFileSync(path).length - 44) / (48_000 * 2 * 3);

it('delivers a song as a master, stems, AAF and MIDI, and what is muted is missing in them', async (context) => {
  const ffmpeg = needPeer(context, 'ffmpeg');
  await using app = await startMusic();
  const { page } = app;
  await writeSong(app);

  // Measures integrated loudness with ffmpeg, which reports on stderr. The running lines of the
  // filter carry an "I:" value too, so the search starts at the last "Summary". Without a match
  // the result is NaN, which fails the comparisons below.
  const heard = (path: string) => {
    const { stderr } = spawnSync(ffmpeg, ['-i', path, '-af', 'ebur128', '-f', 'null', '-'], { encoding: 'utf8' });
    return Number(/I:\s+(\S+) LUFS/.exec(stderr.slice(stderr.lastIndexOf('Summary')))?.[1]);
  };
  const exportMaster = async () => {
    const dialog = await choose(page, '交付…');
    // The path shown by an earlier export, or null when no such line turns up within 300 ms. The
    // selector below leaves out the line with this title, so the second export waits for a new
    // path instead of reading the old one. On the first run it leaves out the title "null", which
    // is no path.
    const before = await dialog
      .locator('[data-file=wav] p')
      .getAttribute('title', { timeout: 300 })
      .catch(() => null);
    const tail = dialog.getByLabel('结尾多留');
    if (!(await tail.isVisible())) await dialog.getByText('选项').click();
    // No extra tail, because the length check below counts on four bars and nothing more.
    await tail.fill('0');
    await dialog.locator('[data-act=export-master]').click();
    const line = dialog.locator(`[data-file=wav]:not(:has([title="${before}"]))`);
    await line.waitFor(soon);
    const path = (await line.locator('p').getAttribute('title'))!;
    const told = Number(/-?[\d.]+(?= LUFS)/.exec(await line.innerText())?.[0]);
    await page.keyboard.press('Escape');
    return { path, told, loudness: heard(path) };
  };

  const whole = await step('exports the master', async () => {
    const whole = await exportMaster();
    // Within 0.005 s of 8 s, which is sixteen beats at 120 a minute.
    expect(seconds(whole.path)).toBeCloseTo(8, 2);
    expect(Math.abs(whole.told - whole.loudness)).toBeLessThan(0.3);
    return whole;
  });

  await step('exports it with a muted track', async () => {
    // Mutes the first track, 低音. It stays muted for all the exports that follow.
    await page.getByRole('button', { name: '静音' }).first().click();
    const muted = await exportMaster();
    expect(muted.path).not.toBe(whole.path);
    expect(muted.loudness).toBeLessThan(whole.loudness - 0.5);
  });

  // Opened once for the next three steps; the last of them closes it.
  const dialog = await choose(page, '交付…');
  const folder = await step('exports stems', async () => {
    await dialog.getByRole('button', { name: '分轨' }).click();
    await dialog.locator('[data-act=export-stems]').click();
    const folder = await dialog.locator('[data-sec=stems-result] p').getAttribute('title', soon);
    const stems = readdirSync(folder!).sort();
    expect(stems).toEqual(['01 低音.wav', '02 高音.wav']);
    // The sorted names put the muted track first. Its stem is as long as the other, so both line
    // up from the start, but every byte after the header is zero.
    const [silent, loud] = stems.map((name) => readFileSync(join(folder!, name)).subarray(44));
    expect(loud).toHaveLength(silent!.length);
    expect([silent, loud].map((bytes) => bytes!.some((byte) => byte !== 0))).toEqual([false, true]);
    return folder;
  });

  await step('exports AAF', async () => {
    await dialog.getByRole('button', { name: 'AAF' }).click();
    // Hour 25 does not exist, so the button has to stay disabled until a valid time code replaces
    // it.
    await dialog.getByLabel('开头的时间码').fill('25:00:00:00');
    await dialog.getByText('没有这个时间码').waitFor();
    expect(await dialog.locator('[data-act=export-aaf]').isDisabled()).toBe(true);
    await dialog.getByLabel('开头的时间码').fill('01:00:00:00');
    await dialog.locator('[data-act=export-aaf]').click();
    const aaf = dialog.locator('[data-sec=aaf-result]');
    await aaf.waitFor(soon);
    // The muted track has no line here and no media file below, whereas the stems kept it as
    // silence.
    expect(await aaf.locator('[data-track]').allInnerTexts()).toEqual([expect.stringMatching(/^高音\s+渲染/)]);
    const path = (await aaf.locator('p').getAttribute('title'))!;
    expect(readdirSync(dirname(path)).sort()).toEqual(['未命名工程 Media', '未命名工程.aaf']);
    expect(readdirSync(path.replace('.aaf', ' Media'))).toEqual(['高音.wav']);
  });

  await step('exports for other programs', async () => {
    // All formats go into the folder of the recordings, beside a take of that name.
    await dialog.getByRole('button', { name: '互通格式' }).click();
    for (const name of ['USTX', 'DAWproject']) await dialog.getByRole('checkbox', { name }).check();
    await dialog.getByLabel('工程里的文件夹').fill('recordings');
    await dialog.getByLabel('文件名').fill('take');
    // The stems lie two levels below the folder in which the name typed above is looked up.
    const recordings = join(dirname(dirname(folder!)), 'recordings');
    mkdirSync(recordings, { recursive: true });
    // Placeholder text under the name of the export. take.mid is the very name a MIDI export would
    // want, so finding "sung" in it afterwards proves that nothing was overwritten.
    for (const name of ['take.wav', 'take.mid']) writeFileSync(join(recordings, name), 'sung');
    const exported = async (format: string) => {
      // Matches once the line of this format is marked as done, so reading the title also waits
      // for the export.
      const line = dialog.locator(`[data-file=${format}][data-ok=true] p`);
      return readFileSync((await line.getAttribute('title', soon))!);
    };
    await dialog.locator('[data-act=export-interop]').click();
    // A standard MIDI file starts with the chunk name MThd.
    expect((await exported('mid')).subarray(0, 4).toString()).toBe('MThd');
    expect(strFromU8(unzipSync(await exported('dawproject'))['project.xml']!)).toContain('name="低音"');
    await dialog.getByText('工程里没有人声轨').waitFor();
    expect(['take.wav', 'take.mid'].map((name) => readFileSync(join(recordings, name), 'utf8'))).toEqual([
      'sung',
      'sung',
    ]);
    await page.keyboard.press('Escape');
  });

  await step('goes through the history', async () => {
    // The first of the steps brings the muted track back; the last one mutes it again.
    const history = await choose(page, '历史');
    await history.getByRole('button').nth(2).click();
    await page.getByRole('button', { name: '静音', pressed: false }).first().waitFor();
    await history.getByRole('button').nth(1).click();
    await page.getByRole('button', { name: '静音', pressed: true }).first().waitFor();
  });
}, 120_000);

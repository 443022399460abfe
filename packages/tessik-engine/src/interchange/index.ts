/*
 * Gives the engine its methods for exchanging songs with other programs: USTX both ways and
 * DAWproject outwards. An export reads the tables of the song, lets a writer make the content,
 * asks for a free place and saves through the ports of the context. The import reads a file into
 * commands and applies them to the song as one transaction. Only the DAWproject export gathers
 * sound files, so it alone watches the abort signal and reports progress.
 */
import { randomUUID } from 'node:crypto';
import { open, readFile, stat } from 'node:fs/promises';
import { REFUSALS } from '@lumivane/core/music';
import { decodeText } from '@lumivane/core/text';
import { strToU8, zip } from 'fflate';
import { freePlace, issueOf, type MakePart, placeOf, refusal } from '../engine/index.ts';
import { dawProjectOf, type SoundFormat } from './daw-project.ts';
import { readUstx, ustxOf } from './ustx.ts';

/** A project of voices has no sound in it. */
const MOST_USTX_BYTES = 64 * 2 ** 20;
/** An archive is put together in memory. */
const MOST_SOUND_BYTES = 2 ** 30;

/**
 * A `fmt ` chunk that starts beyond these 64 KiB is not found, and the format then counts as
 * unknown.
 */
const HEAD_BYTES = 2 ** 16;

/** How a WAV file is stored; undefined for files of another kind. */
async function wavFormat(path: string): Promise<SoundFormat | undefined> {
  const file = await open(path).catch(() => undefined);
  if (!file) return undefined;
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
    // The search skips the first 12 bytes, the RIFF header. A chunk cut off before the end of its
    // 16 bytes read here is refused.
    const at = buffer.subarray(0, bytesRead).indexOf('fmt ', 12, 'latin1');
    if (buffer.toString('latin1', 0, 4) !== 'RIFF' || at < 0 || at + 16 > bytesRead) return undefined;
    // Behind the 4 letters come 4 bytes of size and 2 of format tag, so the channel count is at 10
    // and the rate at 12.
    return { channels: buffer.readUInt16LE(at + 10), sampleRate: buffer.readUInt32LE(at + 12) };
  } finally {
    await file.close();
  }
}

type Archive = Parameters<typeof zip>[0];

function archived(files: Archive, signal: AbortSignal): Promise<Uint8Array> {
  return new Promise((done, reject) => {
    const stop = zip(files, { level: 6 }, (error, data) => (error ? reject(error) : done(data)));
    signal.addEventListener('abort', () => {
      stop();
      reject(signal.reason);
    });
  });
}

/** The ways in which songs go to other programs and come from them. */
export const makeInterchange: MakePart = (context) => ({
  methods: {
    'export.ustx': async ({ project, path }) => {
      const song = context.songs.get(project);
      const content = ustxOf(song.tables);
      const file = await freePlace(song, path, '.ustx');
      await context.ports.save(file, Buffer.from(content));
      return { path: file };
    },
    'project.importUstx': async ({ project, path, actor }) => {
      const song = context.songs.get(project);
      // The size is asked first, so that a file over the limit is never loaded.
      const { size } = await stat(path).catch(() => {
        throw refusal(REFUSALS.fileMissing, `找不到文件：${path}`, `The file is not there: ${path}`);
      });
      if (size > MOST_USTX_BYTES) throw refusal(REFUSALS.fileFormat, '文件太大了', 'The file is too large');
      const content = decodeText(await readFile(path));
      const { commands, trackIds, notes, remarks } = readUstx(content, song, () => `t${randomUUID().slice(0, 8)}`);
      const label = { zh: '导入 USTX', en: 'Import USTX' }[context.lang()];
      // One transaction makes the whole import a single step to undo. Without commands the song is
      // left alone, and only the remarks of the reader are returned.
      const done = commands.length > 0 ? song.transact(commands, { label, ...(actor && { actor }) }) : undefined;
      const issues = remarks.map((remark) => issueOf(remark, context.lang()));
      return { trackIds, notes, issues: [...issues, ...(done?.commit?.issues ?? [])] };
    },
    'export.dawproject': async ({ project, path }, { signal, progress }) => {
      const song = context.songs.get(project);
      const formats = new Map<string, SoundFormat>();
      const recordings = Object.values(song.tables.audioClips).flatMap(({ source, takes = [] }) => [source, ...takes]);
      // Each path is looked at once, though clips and takes may share it. This `path` is that of a
      // recording and hides the one to export to.
      for (const path of new Set(recordings.map((recording) => recording.path))) {
        const format = await wavFormat(placeOf(song.folder, path));
        if (format) formats.set(path, format);
      }
      const { project: xml, metadata, files } = dawProjectOf(song.tables, formats);
      const archive: Archive = { 'project.xml': strToU8(xml), 'metadata.xml': strToU8(metadata) };
      let bytes = 0;
      for (const [source, name] of files) {
        signal.throwIfAborted();
        const place = placeOf(song.folder, source);
        const { size } = await stat(place).catch(() => {
          throw refusal(REFUSALS.fileMissing, `找不到录音：${source}`, `A recording is not there: ${source}`);
        });
        // The sum is checked before the file is read, so the recording that breaks the limit never
        // gets into memory.
        bytes += size;
        if (bytes > MOST_SOUND_BYTES)
          throw refusal(
            REFUSALS.notAvailable,
            '录音超过 1 GB，装不进一个 DAWproject 文件：请改导出分轨',
            'The recordings take more than 1 GB, too much for one DAWproject file: export stems instead',
          );
        // Sound hardly gets smaller.
        archive[name] = [await readFile(place), { level: 0 }];
        // The two XML entries count as well. With two recordings this reports 0.6 and then 0.8,
        // which leaves the last fifth for packing and saving.
        progress((0.8 * Object.keys(archive).length) / (files.size + 2));
      }
      const content = await archived(archive, signal);
      const file = await freePlace(song, path, '.dawproject');
      await context.ports.save(file, content);
      return { path: file };
    },
  },
});

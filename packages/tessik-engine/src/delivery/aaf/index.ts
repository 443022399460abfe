/*
 * Offers the AAF export as a tool and settles what it takes along: the start time, the tracks and
 * the way each of them is carried. A run first takes a copy of the tables, and all later decisions
 * rest on that copy. A bad timecode, an empty choice and missing recordings are refused before
 * `exportAaf` starts. The answer lists the carried tracks, as source or render, and tells what the
 * file lacks.
 */
import { resolve } from 'node:path';
import {
  fileNameOf,
  frameOfTimecode,
  frameRateOf,
  MASTER,
  PROJECT_ROW,
  REFUSALS,
  type StripRow,
  type Tables,
} from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, freePlace, oneOf, refusal, toolOf } from '../../engine/index.ts';
import { audibleStrips } from '../../sound/index.ts';
import { tellMissingSounds } from '../rendering.ts';
import { type ExportOptions, exportAaf } from './export.ts';
import { listed, notCarried } from './not-carried.ts';
import { isAutomated, Ways } from './ways.ts';

/** A song goes on being edited while it is exported. */
const asItIs = (tables: Tables) =>
  Object.fromEntries(Object.entries(tables).map(([name, rows]) => [name, { ...rows }])) as unknown as Tables;

/**
 * An output that isn't an object with a bus counts as the master.
 */
const busOf = ({ output }: StripRow) => (typeof output === 'object' ? output.bus : MASTER);

/** Tracks that are heard in the song: neither muted, nor on a way that is, nor silent beside a soloed one. */
function heardTracks(tables: Tables): string[] {
  const { strips, tracks, project } = tables;
  const routes = Object.values(strips).map((strip) => {
    const { id, solo = false, sends = [] } = strip;
    return { id, solo, sends, output: busOf(strip) };
  });
  const audible = audibleStrips(routes);
  // Follows the outputs from a track up to the master and stops at the first strip that is muted.
  // A track that goes to a muted bus is closed even if its own strip is open. `passed` ends the
  // walk when buses lead in a circle, and the mute of the master itself isn't looked at.
  const isOpen = (id: string): boolean => {
    const passed = new Set<string>();
    for (let strip = strips[id]; strip && strip.id !== MASTER && !passed.has(strip.id); strip = strips[busOf(strip)]) {
      // An automated mute changes during the song, so it doesn't close the way.
      if (strip.mute && !isAutomated(tables, strip.id, 'mute')) return false;
      passed.add(strip.id);
    }
    return true;
  };
  // The result keeps the order of the song. Ids without a track or a strip are passed over.
  return project[PROJECT_ROW].trackOrder.filter((id) => tracks[id] && strips[id] && audible.has(id) && isOpen(id));
}

function startOf(text: string, fps: number, dropFrame: boolean): ExportOptions['timecode'] {
  const rate = frameRateOf(fps, dropFrame);
  const start = rate && frameOfTimecode(text, rate);
  // Tests for a number and not for truth, because frame 0 is a valid start: the default
  // 00:00:00:00 is one.
  if (rate && typeof start === 'number') return { rate, start };
  throw refusal(
    REFUSALS.badRequest,
    `没有这个时间码：${text}（${fps}${dropFrame ? '，丢帧' : ''}）`,
    `There is no such timecode: ${text} (${fps}${dropFrame ? ', drop-frame' : ''})`,
  );
}

export const aafTool = (context: Context) =>
  toolOf({
    name: 'tessik_export_aaf',
    category: 'heavy',
    description: {
      zh: '把工程写成 AAF，给视频和后期软件：录音片段原样带过去，其余的轨渲染成 WAV。embed 把声音放进文件里，不然放在旁边的文件夹。stereo：split 拆成左右两条，interleaved 合在一起。withInserts 带上插入效果。不给 tracks 就是所有听得到的轨。timecodeStart 是歌开头的时间码（HH:MM:SS:FF）。',
      en: 'Writes the song as AAF, for programs that edit films and sound: clips of recordings stay as they are, all other tracks become WAV files. embed puts the sounds into the file, otherwise they lie in a folder beside it. stereo: split makes two tracks, interleaved one. withInserts takes the insert effects along. Without tracks it takes all that are heard. timecodeStart is the time at which the song begins (HH:MM:SS:FF).',
    },
    pathParams: ['out'],
    fields: {
      out: Type.Optional(Type.String()),
      embed: Type.Optional(Type.Boolean()),
      stereo: Type.Optional(oneOf('split', 'interleaved')),
      withInserts: Type.Optional(Type.Boolean()),
      bitDepth: Type.Optional(Type.Union([Type.Literal(16), Type.Literal(24), Type.Literal('32f')])),
      tracks: Type.Optional(Type.Array(Type.String())),
      timecodeStart: Type.Optional(Type.String()),
      fps: Type.Optional(Type.Number()),
      dropFrame: Type.Optional(Type.Boolean()),
    },
    async run(song, args, call) {
      const { embed = false, stereo = 'split', withInserts = true, bitDepth = 24 } = args;
      const { timecodeStart = '00:00:00:00', fps = 25, dropFrame = false } = args;
      const timecode = startOf(timecodeStart, fps, dropFrame);
      const { folder, version } = song;
      // The copy reaches down to the rows of each table, but the rows themselves are shared. It
      // holds still as long as an edit replaces a row instead of altering it in place.
      const tables = asItIs(song.tables);
      const { title } = tables.project[PROJECT_ROW].metadata;
      const all = tables.project[PROJECT_ROW].trackOrder.filter((id) => tables.tracks[id] && tables.strips[id]);
      // Tracks asked for by id are taken even when they are muted, in the order of the song and
      // not of the argument. Unknown ids drop out, and the call is refused only when none is left.
      const chosen = args.tracks ? all.filter((id) => args.tracks!.includes(id)) : heardTracks(tables);
      if (chosen.length === 0) throw refusal(REFUSALS.notFound, '没有要导出的轨', 'There is no track to export');

      // One `Ways` serves all tracks and gathers `lost` and `end` along the way. Both are complete
      // only after every `of` has settled, so they are read after the `Promise.all`.
      const look = new Ways({ folder, version, tables }, withInserts);
      const ways = await Promise.all(chosen.map((id) => look.of(id)));
      if (look.lost.size > 0)
        throw refusal(
          REFUSALS.fileMissing,
          `有录音不在了：${[...look.lost].join('、')}`,
          `Recordings are missing: ${[...look.lost].join(', ')}`,
        );
      // A relative `out` is taken from the song's folder, an absolute one stands as it is.
      const out = resolve(folder, args.out ?? `exports/${fileNameOf(title, 'Song')}.aaf`);
      const path = await freePlace(song, out, '.aaf');
      const options = {
        timecode,
        length: look.end,
        isEmbedded: embed,
        isSplit: stereo === 'split',
        withInserts,
        bitDepth,
      };
      const done = await exportAaf(context, { folder, version, tables }, path, ways, options, call);

      const lang = context.lang();
      // Tracks count as left out only when the choice was made here. Whoever passes `tracks` gets
      // no line about the others.
      const leftOut = args.tracks ? [] : all.filter((id) => !chosen.includes(id)).map((id) => tables.tracks[id].name);
      return {
        path: done.path,
        tracks: done.carried.map(({ id, name, why }) => ({
          trackId: id,
          name,
          mode: why.length === 0 ? 'source' : 'render',
          ...(why.length > 0 && { why: listed(why, lang) }),
        })),
        notCarried: notCarried(tables, done, leftOut, lang),
        ...(done.plan && tellMissingSounds(context, song, done.plan)),
      };
    },
  });

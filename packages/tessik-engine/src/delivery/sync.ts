/*
 * Exports the timing of a song in seconds: markers for bars or beats, tempo, and the notes of its
 * tracks. One document is built from the song at the start, and everything written comes from it:
 * the JSON, the markers inside the optional WAV and the optional Blender script. Ticks become
 * seconds through the same tempo segments everywhere, which keeps these files in line with each
 * other. The WAV comes first, so if it is refused or fails, neither JSON nor script is written.
 */
import { resolve } from 'node:path';
import {
  barStartTick,
  beatTicks,
  fileNameOf,
  MASTER,
  meterAt,
  REFUSALS,
  secondsAt,
  tempoSegments,
} from '@lumivane/core/music';
import Type from 'typebox';
import { type Context, inFolder, makeFolderFor, refusal, type Song, toolOf } from '../engine/index.ts';
import { withMarkers } from '../signal/index.ts';
import { encode } from './encoder.ts';
import { tellMissingSounds, withRendered } from './rendering.ts';

interface Marker {
  /** From the start of the song, as all times here. */
  seconds: number;
  /**
   * Counted from 1, like the beat.
   */
  bar: number;
  /**
   * Stays 1 in all markers unless every beat was asked for.
   */
  beat: number;
  label: string;
}

/**
 * Rounds to a millionth of a second: a third becomes 0.333333.
 */
const exact = (seconds: number) => Math.round(seconds * 1e6) / 1e6;

/** The song in seconds, for programs that know neither bars nor tempo. */
function syncDocument(song: Song, everyBeat: boolean) {
  const { tables, bars } = song;
  const { metadata, timelineMap, trackOrder } = tables.project._;
  const segments = tempoSegments(timelineMap, bars);
  // Takes ticks from the start of the song, not from the start of a bar; callers add the bar's
  // start first.
  const at = (tick: number) => exact(secondsAt(segments, tick, bars.ppq));
  const sections = Object.values(tables.sections);
  const markers: Marker[] = [];
  for (let bar = 1; bar <= bars.totalBars; bar++) {
    // If several sections start at this bar, the first one gives the name; if none does, `section`
    // is undefined.
    const [section] = sections.filter(({ startBar }) => startBar === bar);
    // The meter is looked up for each bar, since it may change: a bar in 7/8 gives 7 markers, or 1
    // without `everyBeat`.
    const beats = everyBeat ? meterAt(bars, bar).numerator : 1;
    for (let beat = 1; beat <= beats; beat++) {
      const name = beat === 1 ? section?.type : undefined;
      // Beat 2 of bar 3 is "3.2", and bar 3 alone is "3". A section's type is added on the first
      // beat only, as in "3.1 verse".
      const place = everyBeat ? `${bar}.${beat}` : String(bar);
      const seconds = at(barStartTick(bars, bar) + (beat - 1) * beatTicks(bars, bar));
      markers.push({ seconds, bar, beat, label: name ? `${place} ${name}` : place });
    }
  }
  const tracks = trackOrder.flatMap((id) => {
    const { name, kind } = tables.tracks[id] ?? {};
    // The empty object above makes ids without a track fall out here. Audio tracks are left out
    // whole, while other tracks stay even if they have no notes.
    if (name === undefined || kind === 'audio') return [];
    const notes = song
      .rowsOf('clips', id)
      .flatMap((clip) => song.rowsOf('notes', clip.id))
      .map(({ bar, onsetTickInBar, durationTicks, midiPitch, velocity, lyric }) => {
        const tick = barStartTick(bars, bar) + onsetTickInBar;
        const seconds = at(tick);
        // Found from the times of both ends, so tempo changes within the note count: one beat that
        // starts at 120 bpm and jumps to 60 halfway lasts 0.25 + 0.5 = 0.75 seconds. It is rounded
        // again because subtracting can bring back stray digits.
        const length = exact(at(tick + durationTicks) - seconds);
        return { seconds, length, pitch: midiPitch, velocity, ...(lyric?.text && { lyric: lyric.text }) };
      })
      .sort((a, b) => a.seconds - b.seconds);
    return [{ name, notes }];
  });
  // `seconds` is where the bar after the last one would start, so it leaves out any tail of the
  // sound. `rampsTo` appears only for segments that end at another tempo than they start with.
  return {
    format: 'lumivane-sync',
    version: 1,
    title: metadata.title,
    seconds: at(barStartTick(bars, bars.totalBars + 1)),
    tempo: segments.map(({ tick, from, to }) => ({
      seconds: at(tick),
      bpm: from,
      ...(to !== from && { rampsTo: to }),
    })),
    markers,
    tracks,
  };
}

/** A script that sets markers and, for each track, an empty object whose `level` follows the notes. */
const blenderScript = (document: object) => `import json

import bpy

SONG = json.loads(${JSON.stringify(JSON.stringify(document))})

scene = bpy.context.scene
fps = scene.render.fps / scene.render.fps_base


def frame(seconds):
    return scene.frame_start + seconds * fps


for marker in SONG["markers"]:
    scene.timeline_markers.new(marker["label"], frame=round(frame(marker["seconds"])))

for track in SONG["tracks"]:
    target = bpy.data.objects.new(track["name"], None)
    scene.collection.objects.link(target)
    for note in track["notes"]:
        end = note["seconds"] + note["length"]
        for seconds, level in ((note["seconds"], note["velocity"] / 127), (end, 0.0)):
            target["level"] = level
            target.keyframe_insert('["level"]', frame=frame(seconds))
`;

export const syncTool = (context: Context) =>
  toolOf({
    name: 'tessik_export_sync',
    category: 'heavy',
    description: {
      zh: '给剪辑和动画软件：写一个 JSON，里面有每小节（beats：每拍）的时间、段落和速度；notes 加上每条轨的音符。wav 再写一个带标记的整混，blender 再写一个脚本，在 Blender 里运行就有标记和关键帧。',
      en: 'For programs that edit films and animations: writes a JSON with the times of bars (beats: of every beat), the sections and the tempo; notes adds the notes of each track. wav adds the mix with markers in it, blender a script that makes markers and keyframes when Blender runs it.',
    },
    pathParams: ['outDir'],
    fields: {
      outDir: Type.Optional(Type.String()),
      wav: Type.Optional(Type.Boolean()),
      blender: Type.Optional(Type.Boolean()),
      notes: Type.Optional(Type.Boolean()),
      beats: Type.Optional(Type.Boolean()),
    },
    async run(song, { outDir = 'exports', wav = false, blender = false, notes = false, beats = false }, call) {
      // Built before any rendering, and with the notes in any case, because the Blender script
      // needs them.
      const document = syncDocument(song, beats);
      const { tracks: _, ...withoutNotes } = document;
      const folder = resolve(song.folder, outDir);
      await makeFolderFor(song, folder);
      const name = fileNameOf(document.title, 'Song');
      const files: { path: string; format: string }[] = [];
      // Lists a file only once it is saved. All formats share one base name and differ in the
      // ending.
      const save = async (format: string, ending: string, content: Uint8Array) => {
        const path = await inFolder(folder, name, ending);
        await context.ports.save(path, content);
        files.push({ path, format });
      };
      // Stays empty without `wav`: only a rendering can tell which sounds are missing.
      let missing = {};
      if (wav) {
        const outputs = [{ strip: MASTER, tap: 'post' as const }];
        await withRendered(
          context,
          song,
          call,
          () => ({ outputs }),
          async (rendered) => {
            const { sampleRate } = rendered.plan;
            const job = {
              file: rendered.files[0],
              frames: rendered.frames,
              sampleRate,
              output: { bitDepth: 24 },
            } as const;
            const sound = await encode(job, call.signal);
            // No offset is needed, because the rendering starts at the start of the song, as the
            // markers do. At 48000 Hz a marker at 2.5 seconds lands on frame 120000.
            const places = document.markers.map(({ seconds, label }) => ({
              frame: Math.round(seconds * sampleRate),
              label,
            }));
            // Gives nothing back when the markers don't fit. This is checked before saving, so no
            // WAV without markers is left behind.
            const marked = withMarkers(sound, places);
            if (!marked)
              throw refusal(
                REFUSALS.outOfRange,
                '这首歌太长：WAV 文件超过 4 GB 就放不下标记',
                'The song is too long: WAV files of more than 4 GB can’t hold markers',
              );
            await save('wav', '.wav', marked);
            missing = tellMissingSounds(context, song, rendered.plan);
          },
        );
      }
      // `notes` decides only about the JSON, where the whole `tracks` list is dropped without it.
      await save('json', '.sync.json', Buffer.from(`${JSON.stringify(notes ? document : withoutNotes, null, 1)}\n`));
      // Gets the full document even without `notes`, since its keyframes are made from the notes.
      if (blender) await save('blender', '.blender.py', Buffer.from(blenderScript(document)));
      return { outDir: folder, files, ...missing };
    },
  });

/*
 * Translates between the audio analysis dialogue's data and the tool's plain objects, without side
 * effects. One half builds the request, leaving out whatever is empty. The other half reads
 * replies of unknown shape field by field, putting null or a default where something is absent, so
 * that callers get a fixed shape. A last helper guesses a stem's role from its file name.
 */
import { fieldsOf, listOf, numberOf, textOf } from '../session/index.ts';

/** How sound is taken apart first: a mode, and the models chosen for it. */
export interface SeparationChoice {
  /**
   * 'stems' and 'karaoke' are told apart; any other value is handled as removing reverb from the
   * vocals.
   */
  mode: string;
  /**
   * Each value is the sha256 of the model chosen for that step.
   */
  pick: Partial<Record<'model' | 'main' | 'splitter' | 'deverber' | 'denoiser', string>>;
}

export interface AnalysisOptions {
  separate?: SeparationChoice;
  separateModel?: string;
  subtitlePaths?: readonly string[];
  stems?: readonly { role: string; path: string }[];
  midiPath?: string;
  toTracks?: { startBar: number };
  groove?: { id: string; replace?: boolean };
}

/** Null while a model is missing. */
export function analysisSeparation({ mode, pick }: SeparationChoice): Record<string, unknown> | null {
  const { model, main, splitter, deverber } = pick;
  const single = (sha256: string) => ({ model: { sha256 } });
  // One model is enough here, while the other two modes need a pair and give null until both are
  // chosen.
  if (mode === 'stems') return model ? { preset: 'single', presetArgs: single(model) } : null;
  if (mode === 'karaoke') {
    if (!main || !splitter) return null;
    return { preset: 'vocal_split', presetArgs: { main: single(main), splitter: single(splitter) } };
  }
  if (!main || !deverber) return null;
  // The deverber goes in as a bare sha256, unlike main, which is wrapped in a model object.
  return { preset: 'deverb_vocals', presetArgs: { main: single(main), deverber: { sha256: deverber } } };
}

export function analyzeAudioRequest(audioPath: string, options: AnalysisOptions = {}): Record<string, unknown> {
  const { separateModel, midiPath, toTracks, groove } = options;
  const single = separateModel && { preset: 'single', presetArgs: { model: { sha256: separateModel } } };
  // A complete choice wins. If there is none, or it still lacks a model, the single separateModel
  // is used when given.
  const separate = (options.separate && analysisSeparation(options.separate)) ?? single;
  const subtitlePaths = options.subtitlePaths?.filter(Boolean) ?? [];
  // A stem without a path or with a blank role is left out, and the role is sent trimmed.
  const stems = (options.stems ?? []).flatMap(({ role, path }) =>
    path && role.trim() ? [{ role: role.trim(), path }] : [],
  );
  const registerGroove = groove?.id.trim();
  // Unset options are absent from the request, not sent as undefined or false. The start bar
  // becomes a whole number from 1 up: 3.7 gives 3, while 0, -2 and NaN give 1. replaceGroove goes
  // along just when a groove id remains after trimming.
  return {
    audioPath,
    ...(separate && { separate }),
    ...(subtitlePaths.length > 0 && { subtitlePaths }),
    ...(stems.length > 0 && { stems }),
    ...(midiPath && { midiPath }),
    ...(toTracks && { toTracks: { startBar: Math.max(1, Math.floor(toTracks.startBar) || 1) } }),
    ...(registerGroove && { registerGroove, ...(groove?.replace && { replaceGroove: true }) }),
  };
}

/**
 * Each part hangs on one deciding field: without a bpm, a key name, an array of bars or a swing
 * percentage, that part is null as a whole. The form is a list instead, and is empty when nothing
 * was found.
 */
export function readAnalysisMusic(reply: unknown) {
  const { tempo, key, energyArc, form, groove } = fieldsOf(reply) ?? {};
  const tempoFields = fieldsOf(tempo) ?? {};
  const bpm = numberOf(tempoFields.bpm);
  const keyFields = fieldsOf(key) ?? {};
  const arc = fieldsOf(energyArc) ?? {};
  const grooveFields = fieldsOf(groove) ?? {};
  const swingPercent = numberOf(grooveFields.swingPercent);
  // A bar without a readable energy becomes 0 rather than being dropped, so that positions still
  // match the bars; groove offsets that are not numbers are removed. The peak bar is taken from
  // the shape first, then from the arc itself. The form may come as an array or as an object with
  // segments.
  return {
    tempo:
      bpm === null
        ? null
        : {
            bpm,
            confidence: numberOf(tempoFields.confidence) ?? 0,
            ambiguous: tempoFields.ambiguous === true,
            beatsPerBar: numberOf(tempoFields.beatsPerBar) ?? 4,
          },
    key: textOf(keyFields.name)
      ? { name: textOf(keyFields.name), confidence: numberOf(keyFields.confidence) ?? 0 }
      : null,
    arc: Array.isArray(arc.bars)
      ? {
          shape: textOf(fieldsOf(arc.shape)?.kind),
          peakBar: numberOf(fieldsOf(arc.shape)?.peakBar) ?? numberOf(arc.peakBar),
          energies: arc.bars.map((bar) => numberOf(fieldsOf(bar)?.energy) ?? 0),
        }
      : null,
    form: listOf(Array.isArray(form) ? form : fieldsOf(form)?.segments).map((part) => ({
      index: numberOf(part.index) ?? 0,
      label: textOf(part.label),
      role: textOf(part.role),
      startBar: numberOf(part.startBar) ?? 0,
      endBar: numberOf(part.endBar) ?? 0,
      repeatOf: numberOf(part.repeatOf),
    })),
    groove:
      swingPercent === null
        ? null
        : {
            swingPercent,
            onGridRatio: numberOf(grooveFields.onGridRatio) ?? 0,
            offsets: (Array.isArray(grooveFields.offsets) ? grooveFields.offsets : []).filter(
              (one): one is number => typeof one === 'number',
            ),
          },
  };
}

export function readAnalysisOutputs(reply: unknown) {
  const fields = fieldsOf(reply) ?? {};
  const midi = fieldsOf(fields.midi) ?? {};
  const groove = fieldsOf(fields.registeredGroove);
  // The separation is accepted under either of two keys, the first one winning.
  const separation = fieldsOf(fields.separation) ?? fieldsOf(fields.separate);
  const subtitles = fieldsOf(fields.subtitles);
  // separated is the number of stems, not the stems themselves. A placed track without a name goes
  // by its role, and issues without a message are left out of the warnings.
  return {
    midi: textOf(midi.path)
      ? {
          path: textOf(midi.path),
          bpm: numberOf(midi.bpm),
          tracks: listOf(midi.tracks).map((track) => ({
            name: textOf(track.name),
            noteCount: numberOf(track.noteCount) ?? 0,
          })),
        }
      : null,
    placed: listOf(fields.placedTracks).map((track) => ({
      trackId: textOf(track.trackId),
      name: textOf(track.name) || textOf(track.role),
      noteCount: numberOf(track.noteCount) ?? 0,
      startBar: numberOf(track.startBar) ?? 0,
      endBar: numberOf(track.endBar) ?? 0,
    })),
    groove: groove && { id: textOf(groove.id), swingPercent: numberOf(groove.swingPercent) },
    separated: separation && listOf(separation.stems).length,
    warnings: listOf(fields.issues).flatMap(({ message }) => textOf(message) || []),
    subtitles: subtitles && {
      lines: numberOf(subtitles.lineCount) ?? 0,
      files: Array.isArray(subtitles.files) ? subtitles.files.length : 0,
    },
    stems: listOf(fields.stems).map((stem) => ({
      role: textOf(stem.role),
      path: textOf(stem.path),
      noteCount: numberOf(stem.noteCount) ?? 0,
      durationS: numberOf(stem.durationS),
    })),
  };
}

/**
 * The lookbehind wants no letter before the word, so the 'no' at the end of 'piano' in
 * 'piano_vocals' does not read as 'no vocals'.
 */
const WITHOUT_VOICE = /(?<![a-z])(?:no|without|minus)[\s_-]*vocals?|accompaniment|instrumental|karaoke/;
const ROLES = /vocals?|drums?|bass|guitar|piano|other/;

function roleIn(given: string): string | null {
  const text = given.toLowerCase();
  // Must come first, because 'no_vocals' also contains 'vocals' and would pass for the voice.
  if (WITHOUT_VOICE.test(text)) return 'instrumental';
  const [word] = ROLES.exec(text) ?? [];
  if (word?.startsWith('vocal')) return 'vocals';
  // Singular and plural end up the same: 'drum' gives 'drums'. With several roles in the text, the
  // leftmost match wins.
  return word?.startsWith('drum') ? 'drums' : (word ?? null);
}

/** What a stem file holds, by its name. */
export function guessStemRole(path: string, label = ''): string {
  // Takes the last part after either kind of slash and cuts the last extension: 'out/take.1.wav'
  // gives 'take.1'.
  const name = (path.split(/[\\/]/).at(-1) ?? '').replace(/\.[^.]*$/, '');
  // The file name goes before the label, of which the part up to the first dot sign counts. If
  // neither names a role, the name itself serves, cut to 40 code points; spreading the string
  // keeps a surrogate pair whole.
  return roleIn(name) ?? roleIn(label.split('·')[0]) ?? [...name].slice(0, 40).join('');
}

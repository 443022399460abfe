/*
 * Holds the forms for shaping a synthesised voice and sends the chosen one to the engine. The kind
 * picked at the top decides which section is shown, which of three tools runs and how its reply is
 * read. Notes selected in the piano roll at opening are the first choice of scope; otherwise a
 * range of the track is described. Each form keeps its values while another kind is shown, since
 * all of them live in `Form`.
 */
import { tx } from '@lumivane/core/i18n';
import { DEFAULT_PPQ, type NoteRow, PROJECT_ROW, secondsAt, tempoSegments, tickOf } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { Segments } from '../../kit/controls/index.ts';
import { DialogNumberField, DialogSelectField, MusicDialog, ToolProgress, useToolRun } from '../dialogs/index.ts';
import { canRunMusicTools, capability, useMissingCapability } from '../session/index.ts';
import { currentRoll, type DialogRecord } from '../state/index.ts';
import { soundClock } from './geometry.ts';
import { PhonemeRows } from './PhonemeRows.tsx';
import { TailSection } from './TailSection.tsx';
import { BreathSection, Check, SlideSection, TunePreview, TuneResult, WindowSection } from './TuneSections.tsx';
import {
  type BreathForm,
  breathArgs,
  type PhonemeRow,
  phonemeArgs,
  readPhonemeRows,
  readTuneOutcome,
  type SlideForm,
  slideOp,
  type TailForm,
  type TuneOutcome,
  type TuneRange,
  tailOp,
  tuneScope,
  type VibratoForm,
  vibratoOp,
  vibratoPreview,
  writtenSpan,
} from './tune.ts';

interface DialogProps {
  project: ProjectClient;
  dialog: DialogRecord;
  onClose: () => void;
}

/**
 * Starting values. Both delays are kept side by side and `delayMode` tells which one the form
 * shows. Null for the end depth or end rate means the same as at the start.
 */
const VIBRATO: VibratoForm = {
  depthCents: 40,
  rateHz: 5.5,
  delayMode: 'ratio',
  delayMs: 200,
  delayRatio: 0.3,
  fadeInRatio: 0.2,
  fadeOutRatio: 0.1,
  depthEndCents: null,
  rateEndHz: null,
  phaseDeg: null,
  layered: true,
  win: { on: false, unit: 'ms', from: null, to: null },
};
/**
 * Only the loudness falls at first; the fields with null are left as sung.
 */
const TAIL: TailForm = {
  lengthMs: 300,
  fallCents: null,
  loudness: 0.5,
  voicing: null,
  tension: null,
  vibrato: false,
  depthCents: 40,
  rateHz: 5.5,
};
/**
 * A range without limits. The bars 1 to 8 are merely what the fields show first once `bars.on` is
 * set.
 */
const EVERYTHING: TuneRange = {
  sections: [],
  bars: { on: false, start: 1, end: 8 },
  phrase: null,
  tailNotes: null,
  minMs: null,
  maxMs: null,
};
/** For the preview while no note is selected. */
const USUAL_NOTE_MS = 800;

/**
 * Length of a note in milliseconds, for the previews. It is the difference of two points in time
 * and not ticks times a fixed tempo, because the tempo may change within the note. At a steady 120
 * quarter notes a minute and a `ppq` of 480, 480 ticks give 1000 * 0.5 = 500.
 */
function lengthOf({ mirror }: ProjectClient, note: NoteRow | undefined): number {
  const row = mirror.getRow('project', PROJECT_ROW);
  if (!note || !row) return USUAL_NOTE_MS;
  const { map } = soundClock(row, null);
  const segments = tempoSegments(row.timelineMap, map);
  const start = tickOf(map, { bar: note.bar, tickInBar: note.onsetTickInBar });
  // `||` and not `??`, so that a zero also falls back to the default.
  const ppq = row.metadata.ppq || DEFAULT_PPQ;
  return 1000 * (secondsAt(segments, start + note.durationTicks, ppq) - secondsAt(segments, start, ppq));
}

/**
 * Controlled by the parent like the other sections; the preview is worked out from the form at
 * each render.
 */
function VibratoSection(props: { form: VibratoForm; noteMs: number; onChange: (form: VibratoForm) => void }) {
  const { form, noteMs, onChange } = props;
  const isMs = form.delayMode === 'ms';
  type Numbers = 'depthCents' | 'rateHz' | 'delayMs' | 'delayRatio' | 'fadeInRatio' | 'fadeOutRatio';
  // For numbers the form cannot do without: an emptied field gives null, which is ignored.
  const field = (f: Numbers, label: string, unit: string | undefined, max: number, step: number) => (
    <DialogNumberField
      {...{ f, label, unit, max, step }}
      value={form[f]}
      min={0}
      onChange={(value) => value !== null && onChange({ ...form, [f]: value })}
    />
  );
  // For numbers that may be missing: null is stored, and the placeholder says what holds then.
  const later = (f: 'depthEndCents' | 'rateEndHz' | 'phaseDeg', label: string, unit: string, placeholder: string) => (
    <DialogNumberField
      {...{ f, label, unit, placeholder }}
      value={form[f]}
      onChange={(value) => onChange({ ...form, [f]: value })}
    />
  );
  return (
    <section className="mu-dl-sec" data-sec="vibrato">
      {field('rateHz', tx('速率'), 'Hz', 12, 0.1)}
      {field('depthCents', tx('深度（单边）'), '¢', 400, 5)}
      <DialogSelectField
        f="delayMode"
        label={tx('起始延迟')}
        value={form.delayMode}
        options={[
          ['ms', tx('毫秒')],
          ['ratio', tx('音长的比例')],
        ]}
        onChange={(delayMode) => onChange({ ...form, delayMode })}
      />
      {isMs ? field('delayMs', tx('起振'), 'ms', 10_000, 10) : field('delayRatio', tx('起振'), undefined, 1, 0.05)}
      {field('fadeInRatio', tx('渐入'), undefined, 1, 0.05)}
      {field('fadeOutRatio', tx('渐出'), undefined, 1, 0.05)}
      <details>
        <summary>{tx('渐变与相位')}</summary>
        {later('depthEndCents', tx('结尾深度'), '¢', tx('同开头'))}
        {later('rateEndHz', tx('结尾速率'), 'Hz', tx('同开头'))}
        {later('phaseDeg', tx('起振相位'), '°', '0')}
        <Check
          f="layered"
          label={tx('写在颤音层')}
          value={form.layered}
          onChange={(layered) => onChange({ ...form, layered })}
        />
      </details>
      <WindowSection form={form.win} onChange={(win) => onChange({ ...form, win })} />
      <TunePreview noteMs={noteMs} span={writtenSpan(form, noteMs)} points={vibratoPreview(form, noteMs)} />
    </section>
  );
}

/**
 * The first four are sent to the sculpting tool as an operation; breaths and phonemes have tools
 * of their own.
 */
type Kind = 'vibrato' | 'scoop' | 'fall' | 'tail' | 'breath' | 'phonemes';

interface RangeFieldsProps {
  kind: Kind;
  range: TuneRange;
  onChange: (range: TuneRange) => void;
}

/** Breaths and the ends of phrases say by themselves where they go. */
function RangeFields({ kind, range, onChange }: RangeFieldsProps) {
  // For these two kinds the phrase fields are hidden, but `range` keeps what was set in them.
  const isFree = kind !== 'breath' && kind !== 'tail';
  const { bars } = range;
  // Bars are whole and count from 1, so a typed 2.6 is stored as 3. The outer object and `bars`
  // are both copied, as the other bar and the switch must survive.
  const bar = (name: 'start' | 'end', label: string) => (
    <DialogNumberField
      label={label}
      value={bars[name]}
      min={1}
      onChange={(value) => value !== null && onChange({ ...range, bars: { ...bars, [name]: Math.round(value) } })}
    />
  );
  // An emptied field stores null, which lifts that limit.
  const optional = (f: 'tailNotes' | 'minMs' | 'maxMs', label: string, unit?: string) => (
    <DialogNumberField
      {...{ f, label, unit }}
      value={range[f]}
      min={0}
      placeholder={tx('不限')}
      onChange={(value) => onChange({ ...range, [f]: value })}
    />
  );
  return (
    <>
      <Check
        f="bars"
        label={tx('限定小节')}
        value={bars.on}
        onChange={(on) => onChange({ ...range, bars: { ...bars, on } })}
      />
      {bars.on && bar('start', tx('从第几小节'))}
      {bars.on && bar('end', tx('到第几小节'))}
      {isFree && (
        <DialogSelectField
          f="phrase"
          label={tx('乐句')}
          value={range.phrase ?? ''}
          options={[
            ['', tx('不限')],
            ['head', tx('每句句首')],
            ['tail', tx('每句句尾')],
            ['all', tx('每句全部')],
          ]}
          onChange={(phrase) => onChange({ ...range, phrase: (phrase || null) as TuneRange['phrase'] })}
        />
      )}
      {isFree && optional('tailNotes', tx('每句最后几个音'))}
      {kind !== 'breath' && optional('minMs', tx('最短'), 'ms')}
      {kind !== 'breath' && optional('maxMs', tx('最长'), 'ms')}
    </>
  );
}

function Form({ project, trackId, onClose }: { project: ProjectClient; trackId: string; onClose: () => void }) {
  const { mirror } = project;
  // Read once, when the form mounts, so later selecting in the roll does not change what the
  // dialog works on. A roll that shows another track counts as no selection.
  const [noteIds] = useState<readonly string[]>(() => {
    const roll = currentRoll();
    return roll?.trackId === trackId ? roll.selected() : [];
  });
  // The first selected note gives the length for the previews. It is also the one whose phonemes
  // are edited, which are offered only when exactly one note is selected.
  const note = noteIds.length > 0 ? mirror.getRow('notes', noteIds[0]) : undefined;
  const noteMs = lengthOf(project, note);
  const [kind, setKind] = useState<Kind>('vibrato');
  const [byNotes, setByNotes] = useState(noteIds.length > 0);
  const [range, setRange] = useState(EVERYTHING);
  const [vibrato, setVibrato] = useState(VIBRATO);
  // One form for each direction, so switching between them loses nothing.
  const [slides, setSlides] = useState<Record<'scoop' | 'fall', SlideForm>>({
    scoop: { cents: -150, lengthMs: 120, layered: true },
    fall: { cents: -200, lengthMs: 180, layered: true },
  });
  const [breath, setBreath] = useState<BreathForm>({ mode: 'breath', strength: 0.5, minRestMs: 200, lengthMs: null });
  const [tail, setTail] = useState(TAIL);
  /** How the note is sung by now, and what is typed over it. */
  const [current, setCurrent] = useState<readonly string[]>([]);
  // The editable copy. `current` keeps the sounds as last reported, so that `phonemeArgs` gets
  // both and can compare them.
  const [rows, setRows] = useState<PhonemeRow[]>([]);
  const [out, setOut] = useState<TuneOutcome | null>(null);
  // Each tool has a run of its own, and the footer and the progress follow the one of the current
  // kind.
  const sculpting = useToolRun('tessik_sculpt_vocal');
  const breathing = useToolRun('tessik_insert_breaths');
  const phonemes = useToolRun('tessik_set_phonemes');

  const isSlide = kind === 'scoop' || kind === 'fall';
  // For breaths and phonemes this falls through to the vibrato, which does no harm, as only the
  // sculpting job uses `op`.
  const op = isSlide ? slideOp(kind, slides[kind]) : kind === 'tail' ? tailOp(tail) : vibratoOp(vibrato);
  // The end of a phrase is forced for tails, whatever the hidden fields still hold. It goes into a
  // copy, so the user's own choice is back when another kind is picked.
  const select = tuneScope(kind === 'tail' ? { ...range, phrase: 'tail', tailNotes: null } : range);
  const scope = byNotes ? { noteIds } : select && { select };
  // `select` can be null, and then there is no scope to send; `isValid` keeps such a request from
  // being built.
  const isValid = byNotes ? noteIds.length > 0 : select !== null;
  // Maps the kind to its tool, the way to read its reply and its arguments. `args` returns null
  // when there is nothing to send. Only breaths heed `dryRun`, which is why only they get a button
  // for trying first.
  const job = {
    breath: {
      tool: breathing,
      reads: 'breath' as const,
      args: (dryRun: boolean) =>
        breathArgs(trackId, byNotes ? { by: 'notes', noteIds } : { by: 'range', range }, breath, dryRun),
    },
    phonemes: {
      tool: phonemes,
      reads: 'phon' as const,
      args: () => (note ? phonemeArgs(trackId, note.id, rows, current) : null),
    },
    sculpt: {
      tool: sculpting,
      reads: 'sculpt' as const,
      args: () => (isValid ? { trackId, ops: [op], ...scope } : null),
    },
  }[kind === 'breath' || kind === 'phonemes' ? kind : 'sculpt'];
  const { run, progress, failure, cancel } = job.tool;
  const busy = progress !== null;
  // Null arguments or a missing reply end it early, and the last result stays on screen. For
  // phonemes the reply also refills the rows, so that the next edit starts from what is now sung.
  const start = async (args: Record<string, unknown> | null) => {
    const reply = args && (await run(args));
    if (!reply) return;
    setOut(readTuneOutcome(job.reads, reply));
    if (kind === 'phonemes') showPhonemes(reply);
  };
  // Sets both lists from one reply; if only `rows` were set, the next request would be built
  // against outdated sounds.
  const showPhonemes = (reply: object) => {
    const sung = readPhonemeRows(reply);
    setRows(sung);
    setCurrent(sung.map(({ ph }) => ph));
  };
  // The arguments are built at each render just to learn whether there are any, so `args` must
  // stay free of side effects.
  const disabled = busy || !canRunMusicTools() || job.args(false) === null;
  // `off` follows `disabled` unless given. Cancel passes false, because it has to work during a
  // run, and the resets pass `busy`, so they do not depend on whether the typed rows give a
  // request.
  const button = (label: string, act: () => unknown, className = 'btn s', off = disabled) => (
    <button type="button" className={className} disabled={off} onClick={() => void act()}>
      {label}
    </button>
  );
  const foot = (
    <>
      {busy && button(tx('取消'), cancel, 'btn s', false)}
      {kind === 'breath' && button(tx('先看看'), () => start(job.args(true)))}
      {kind === 'phonemes' &&
        note &&
        button(tx('重置音素'), () => start(phonemeArgs(trackId, note.id, rows, current, 'all')), 'btn s', busy)}
      {kind === 'phonemes' &&
        note &&
        button(tx('重置音素位置'), () => start(phonemeArgs(trackId, note.id, rows, current, 'offsets')), 'btn s', busy)}
      {button(tx('应用'), () => start(job.args(false)), 'btn p')}
    </>
  );
  return (
    <MusicDialog
      name="tune"
      title={`${tx('人声调教')} · ${mirror.getRow('tracks', trackId)?.name ?? trackId}`}
      onClose={onClose}
      foot={foot}
    >
      <Segments
        label={tx('种类')}
        value={kind}
        options={[
          { value: 'vibrato', label: tx('颤音') },
          { value: 'scoop', label: tx('滑入') },
          { value: 'fall', label: tx('滑出') },
          { value: 'tail', label: tx('收尾') },
          ...(capability('breaths') ? [{ value: 'breath' as const, label: tx('换气') }] : []),
          ...(noteIds.length === 1 && capability('phonemes')
            ? [{ value: 'phonemes' as const, label: tx('音素') }]
            : []),
        ]}
        onChange={(next) => {
          setKind(next);
          // The old result belongs to another kind and would be misleading here.
          setOut(null);
          // Picking the phonemes asks for them at once, with the ids alone and no edits, and fills
          // the rows when the reply arrives.
          if (next === 'phonemes' && note)
            void phonemes.run({ trackId, noteId: note.id }).then((reply) => reply && showPhonemes(reply));
        }}
      />
      {kind !== 'phonemes' && (
        <DialogSelectField
          f="scope"
          label={tx('范围')}
          value={byNotes ? 'notes' : 'range'}
          options={[
            ...(noteIds.length > 0 ? [['notes', tx('选中的 {n} 个', { n: noteIds.length })] as const] : []),
            ['range', tx('按范围')] as const,
          ]}
          onChange={(next) => setByNotes(next === 'notes')}
        />
      )}
      {kind !== 'phonemes' && !byNotes && <RangeFields kind={kind} range={range} onChange={setRange} />}
      {kind === 'vibrato' && <VibratoSection form={vibrato} noteMs={noteMs} onChange={setVibrato} />}
      {isSlide && (
        <SlideSection
          kind={kind}
          noteMs={noteMs}
          form={slides[kind]}
          onChange={(form) => setSlides({ ...slides, [kind]: form })}
        />
      )}
      {kind === 'tail' && <TailSection form={tail} noteMs={noteMs} onChange={setTail} />}
      {kind === 'breath' && <BreathSection form={breath} onChange={setBreath} />}
      {kind === 'phonemes' && <PhonemeRows rows={rows} onChange={setRows} />}
      <ToolProgress progress={progress} failure={failure} />
      {out && <TuneResult out={out} />}
    </MusicDialog>
  );
}

/** Shapes how a synthesised voice sings. */
export function TuneDialog({ project, dialog, onClose }: DialogProps) {
  // Null means that singing is available; otherwise this is the text to show instead. `Form` is a
  // component of its own, so its state and the reading of the selection begin only when it can be
  // used.
  const missing = useMissingCapability('singing');
  if (missing === null) return <Form project={project} trackId={String(dialog.trackId)} onClose={onClose} />;
  return (
    <MusicDialog name="tune" title={tx('人声调教')} onClose={onClose}>
      <p className="mu-dl-note">{missing}</p>
    </MusicDialog>
  );
}

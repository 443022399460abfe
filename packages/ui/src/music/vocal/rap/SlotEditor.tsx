/*
 * Edits rap as text: each bar of the range becomes a line of slot letters and a line of words,
 * read from its notes and written back as commands. BarSlots keeps only what was typed, lays it
 * over the text derived from the mirror, and saves when focus leaves the bar. On the way, typed
 * letters are parsed, matched with the former cells and made into a bar spec. SelectedSyllable
 * skips the text and moves or resizes one note directly.
 */
import { tx } from '@lumivane/core/i18n';
import { barStartTick } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useState } from 'react';
import { DialogNumberField } from '../../dialogs/index.ts';
import { commitEdit } from '../../edits/index.ts';
import { useTrackRevision } from '../../mirror/index.ts';
import { canEditProject } from '../../session/index.ts';
import { currentRoll } from '../../state/index.ts';
import { barMapOf, notesOfBar, slotsOf } from './bars.ts';
import { barSpecOfCells, flowCellsOfNotes, flowTextOf, moveRapNote, parseFlowText } from './flow-text.ts';
import { writeBarCommands } from './write-bar.ts';

interface BarProps {
  project: ProjectClient;
  trackId: string;
  bar: number;
}

/** One bar's rhythm and words as two lines of text. */
function BarSlots({ project, trackId, bar }: BarProps) {
  const map = barMapOf(project);
  const { slotsPerBar, ticksPerSlot } = slotsOf(map, bar);
  const notes = notesOfBar(project, trackId, bar);
  const now = flowCellsOfNotes(notes, slotsPerBar, ticksPerSlot);
  const shown = flowTextOf(now.cells);
  // Undefined means untouched, so that line follows the notes; an emptied line is a typed value
  // and stays. SlotEditor keys its rows by bar number, so a draft stays with its bar when the
  // range changes.
  const [typed, setTyped] = useState<{ flow?: string; text?: string }>({});
  const parsed = parseFlowText(typed.flow ?? shown, slotsPerBar);
  const save = async () => {
    if (typed.flow === undefined && typed.text === undefined) return;
    // A syllable that stays keeps its length and its distance from the grid.
    const cells = parsed.cells.map((cell, slot) => {
      // Letters are compared slot by slot. If x.X. becomes x.m., slot 0 keeps its nudge and length
      // while slot 2 becomes a bare m. The breath comes from the new text, as a comma can change
      // without its letter.
      const former = now.cells[slot];
      return cell.k === former.k ? { ...former, breath: cell.breath } : cell;
    });
    // The words are dealt out anew over the syllables. The spec is null when no slot holds one.
    const spec = barSpecOfCells(bar, { cells, text: typed.text ?? now.text });
    const commands = writeBarCommands(spec, { trackId, bar, startTick: barStartTick(map, bar), ticksPerSlot, notes });
    // The draft is cleared once the commit succeeds or nothing needs writing, and the fields
    // follow the notes again. Otherwise it stays, so the typing is not lost.
    if (commands.length === 0 || (await commitEdit(commands, tx('写槽位')))) setTyped({});
  };
  const field = (part: 'flow' | 'text', label: string, value: string) => (
    <input
      className={`mu-mx-text mu-rap-${part}`}
      aria-label={`${tx('第 {n} 小节', { n: bar })} · ${label}`}
      placeholder={label}
      value={value}
      spellCheck={false}
      disabled={!canEditProject()}
      onChange={(event) => setTyped({ ...typed, [part]: event.target.value })}
      onKeyDown={(event) => {
        // Enter saves by leaving the field, through the row's onBlur. While an input method is
        // composing, Enter confirms the characters and must not do so.
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) event.currentTarget.blur();
      }}
    />
  );
  return (
    <li
      data-bar={bar}
      // One edit for both lines.
      onBlur={({ currentTarget, relatedTarget }) => !currentTarget.contains(relatedTarget) && void save()}
    >
      <span className="mu-rap-bar">{bar}</span>
      {field('flow', tx('槽位串'), typed.flow ?? shown)}
      {field('text', tx('歌词'), typed.text ?? now.text)}
      {notes.length > 0 && notes.every(({ vocalMode }) => vocalMode !== 'rap') && (
        <small>{tx('这一小节是唱的：先把唱法改成说唱。')}</small>
      )}
      {parsed.bad !== undefined && (
        <small className="mu-dl-warn">{tx('第 {n} 个字符不认识，当作空槽。', { n: parsed.bad + 1 })}</small>
      )}
      {parsed.extra > 0 && (
        <small className="mu-dl-warn">{tx('多出 {n} 个槽，这一小节放不下。', { n: parsed.extra })}</small>
      )}
    </li>
  );
}

/** Where the one selected syllable lies, and how long it is. */
function SelectedSyllable({ project }: { project: ProjectClient }) {
  const selected = currentRoll()?.selected() ?? [];
  const note = selected.length === 1 ? project.mirror.getRow('notes', selected[0]) : undefined;
  if (note?.vocalMode !== 'rap') return null;
  const { slotsPerBar, ticksPerSlot } = slotsOf(barMapOf(project), note.bar);
  const { nudge = 0, sub = 0 } = note.flow ?? {};
  // Takes off the nudge and the half slot of a roll's second syllable, then counts from 1 for
  // display. With 120 ticks a slot, onset 310, nudge 10 and sub 1 give (310 - 10 - 60) / 120 = 2,
  // shown as 3.
  const slot = Math.round((note.onsetTickInBar - nudge - (sub * ticksPerSlot) / 2) / ticksPerSlot) + 1;
  const disabled = !canEditProject();
  return (
    <>
      <DialogNumberField
        f="slot"
        label={tx('挪到槽')}
        value={slot}
        min={1}
        max={slotsPerBar}
        disabled={disabled}
        onChange={(to) =>
          to !== null && void commitEdit(moveRapNote(note, to - 1, ticksPerSlot, slotsPerBar), tx('挪到槽'))
        }
      />
      <DialogNumberField
        f="len"
        label={tx('占几格')}
        value={Math.round((note.durationTicks / ticksPerSlot) * 100) / 100}
        min={0.1}
        max={slotsPerBar}
        disabled={disabled}
        onChange={(to) =>
          to !== null &&
          void commitEdit(
            [{ cmd: 'setNoteProps', noteIds: [note.id], durationTicks: Math.round(to * ticksPerSlot) }],
            tx('改占格'),
          )
        }
      />
    </>
  );
}

/** Rap written bar by bar. Works without a singer. */
export function SlotEditor({ project, trackId, bars }: Omit<BarProps, 'bar'> & { bars: [number, number] }) {
  // The children read note rows from the mirror while they render and do not subscribe to it
  // themselves, so changes to the track reach them through this component.
  useTrackRevision(project.mirror, trackId);
  const [first, last] = bars;
  return (
    <section className="mu-rap-slots" aria-label={tx('槽位编辑器')}>
      <h3>{tx('槽位编辑器')}</h3>
      <p className="mu-dl-note">{tx('每格一个十六分音符：. 空，x 弱，m 次重，X 重，r 和 R 连打，逗号换气。')}</p>
      <ol>
        {Array.from({ length: last - first + 1 }, (_, at) => (
          <BarSlots key={first + at} project={project} trackId={trackId} bar={first + at} />
        ))}
      </ol>
      <SelectedSyllable project={project} />
    </section>
  );
}

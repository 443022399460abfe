/*
 * Shows a floating editor for one tempo, meter, chord or section mark of the ruler. RulerItemPopup
 * looks the mark up at each render, picks the fields for its kind and closes once the lookup
 * fails. The field components read the current values themselves and send edits through the
 * functions of items.ts, so no draft of the mark is kept here. Placement, focus and closing are
 * handled by effects on the popup's element and on the window.
 */
import { tx } from '@lumivane/core/i18n';
import { type BarMap, PROJECT_ROW, type SectionType } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { Trash2 } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useRow, useTable } from '../../mirror/index.ts';
import { RulerNumberField, RulerSelectField, RulerTextField } from './fields.tsx';
import {
  changeChord,
  changeMeter,
  changeSection,
  changeTempo,
  deleteRulerItem,
  findChord,
  findMeter,
  findTempo,
  moveSection,
} from './items.ts';
import { KIND_LABELS, SCALES, SECTION_LABELS, sectionLabel } from './labels.ts';
import { isFirstMeter, isFirstTempo, type RulerItem, romanOf } from './lists.ts';

export interface EditedItem extends RulerItem {
  /**
   * The wished position in window pixels; the popup may be moved from it to stay in view.
   */
  x: number;
  y: number;
}

interface PopupProps {
  project: ProjectClient;
  item: EditedItem;
  canEdit: boolean;
  map: BarMap;
  onClose: () => void;
}

/**
 * Not every enharmonic spelling is listed, so SectionFields adds a section's root if it is absent
 * here.
 */
const ROOTS = ['C', 'C#', 'Db', 'D', 'Eb', 'E', 'F', 'F#', 'Gb', 'G', 'Ab', 'A', 'Bb', 'B'];
const MARGIN = 8;

function TempoFields({ id, off }: { id: string; off: boolean }) {
  // A point without a curve shows as step, and a choice other than linear is written as step.
  const point = findTempo(id);
  if (!point) return null;
  return (
    <>
      <RulerNumberField
        name="bpm"
        label="BPM"
        value={point.bpm}
        min={10}
        max={400}
        step={0.01}
        disabled={off}
        commit={(bpm) => changeTempo(id, { bpm })}
      />
      <RulerSelectField
        name="curve"
        label={tx('到下一点')}
        value={point.curve ?? 'step'}
        options={[
          ['step', tx('保持')],
          ['linear', tx('渐变')],
        ]}
        disabled={off}
        change={(curve) => void changeTempo(id, { curve: curve === 'linear' ? 'linear' : 'step' })}
      />
    </>
  );
}

function MeterFields({ id, off }: { id: string; off: boolean }) {
  // The select works with strings, so the denominator is turned into one for display and back into
  // a number before it is written.
  const change = findMeter(id);
  if (!change) return null;
  return (
    <>
      <RulerNumberField
        name="numerator"
        label={tx('每小节拍数')}
        value={change.numerator}
        min={1}
        max={32}
        disabled={off}
        commit={(numerator) => changeMeter(id, { numerator })}
      />
      <RulerSelectField
        name="denominator"
        label={tx('以几分音符为一拍')}
        value={String(change.denominator)}
        options={[1, 2, 4, 8, 16].map((each) => [String(each), String(each)] as const)}
        disabled={off}
        change={(denominator) => void changeMeter(id, { denominator: Number(denominator) })}
      />
    </>
  );
}

function ChordFields({ id, off }: { id: string; off: boolean }) {
  const found = findChord(id);
  if (!found) return null;
  const { section, chord } = found;
  const rename = (symbol: string) => {
    // The roman numeral depends on the section's key, with C major standing in if it has none.
    // Where romanOf gives nothing, the symbol itself is stored as the numeral. Empty or unchanged
    // input sends no change.
    const roman = romanOf(symbol, section.keySignature ?? { root: 'C', scale: 'major' });
    return symbol && symbol !== chord.symbol ? changeChord(id, { symbol, roman: roman ?? symbol }) : undefined;
  };
  return (
    <RulerTextField
      name="symbol"
      label={tx('和弦名')}
      value={chord.symbol || chord.roman}
      disabled={off}
      commit={rename}
    />
  );
}

function SectionFields({ project, id, off, map }: Pick<PopupProps, 'project' | 'map'> & { id: string; off: boolean }) {
  const section = project.mirror.getRow('sections', id);
  if (!section) return null;
  // These defaults are only shown until an edit is made. Root and scale are written together, so
  // choosing G in a section without a key stores G with the scale major.
  const { type, startBar, endBar, keySignature = { root: 'C', scale: 'major' }, targetEnergy = 0.5 } = section;
  // Drops unchanged and reversed ranges. For a section over bars 5 to 8, a first bar of 9 does
  // nothing, while 6 moves it to 6 to 8.
  const resize = (first: number, last: number) =>
    first <= last && (first !== startBar || last !== endBar) ? moveSection(section, first, last, false) : undefined;
  // A scale that the list doesn't know is added under its raw name; otherwise the select would
  // have no option for the current value. The roots below follow the same rule.
  const scales = SCALES().some(([scale]) => scale === keySignature.scale)
    ? SCALES()
    : [...SCALES(), [keySignature.scale, keySignature.scale] as const];
  const roots = ROOTS.includes(keySignature.root) ? ROOTS : [...ROOTS, keySignature.root];
  return (
    <>
      <RulerSelectField
        name="type"
        label={tx('类型')}
        value={type}
        options={Object.keys(SECTION_LABELS).map((each) => [each, sectionLabel(each)] as const)}
        disabled={off}
        change={(next) => void changeSection(id, { type: next as SectionType })}
      />
      <RulerNumberField
        name="startBar"
        label={tx('从第几小节')}
        value={startBar}
        min={1}
        max={endBar}
        disabled={off}
        commit={(first) => resize(first, endBar)}
      />
      <RulerNumberField
        name="endBar"
        label={tx('到第几小节')}
        value={endBar}
        min={startBar}
        max={map.totalBars}
        disabled={off}
        commit={(last) => resize(startBar, last)}
      />
      <RulerSelectField
        name="root"
        label={tx('主音')}
        value={keySignature.root}
        options={roots.map((root) => [root, root] as const)}
        disabled={off}
        change={(root) => void changeSection(id, { keySignature: { ...keySignature, root } })}
      />
      <RulerSelectField
        name="scale"
        label={tx('音阶')}
        value={keySignature.scale}
        options={scales}
        disabled={off}
        change={(scale) => void changeSection(id, { keySignature: { ...keySignature, scale } })}
      />
      <RulerNumberField
        name="targetEnergy"
        label={tx('能量（0 到 1）')}
        value={targetEnergy}
        min={0}
        max={1}
        step={0.05}
        disabled={off}
        commit={(energy) => changeSection(id, { targetEnergy: energy })}
      />
    </>
  );
}

/** The small editor of one mark. It closes when the mark goes. */
export function RulerItemPopup({ project, item, canEdit, map, onClose }: PopupProps) {
  const box = useRef<HTMLDivElement>(null);
  // The results of these two hooks are unused. They make the popup render again when the project
  // row or the sections change, which is what refreshes the lookups below.
  useRow(project.mirror, 'project', PROJECT_ROW);
  useTable(project.mirror, 'sections');
  const { kind, id } = item;
  const tempo = kind === 'tempo' ? findTempo(id) : undefined;
  const meter = kind === 'meter' ? findMeter(id) : undefined;
  const exists = tempo ?? meter ?? (kind === 'chord' ? findChord(id) : project.mirror.getRow('sections', id));
  // The first tempo and the first meter can be edited but not deleted, so the delete button is
  // left out for them.
  const stays = (tempo !== undefined && isFirstTempo(tempo)) || (meter !== undefined && isFirstMeter(meter));

  // A layout effect runs before the browser paints, so the popup is measured while hidden and
  // never flashes at the wrong place. It must become visible before the focus call, as hidden
  // elements can't take focus. Later renders keep it visible, because React writes only style
  // values that differ from the previous render. A new item object places and focuses it again.
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    const { x, y } = item;
    const { offsetWidth: width, offsetHeight: height } = element;
    // Keeps MARGIN free at both ends. With a window 1000 wide and a popup of 240, a wish of 900
    // becomes 752 and a wish of 2 becomes 8. If the popup is larger than the window, the outer max
    // wins and its start stays in view.
    const within = (at: number, size: number, room: number) => Math.max(MARGIN, Math.min(at, room - size - MARGIN));
    element.style.left = `${within(x, width, innerWidth)}px`;
    element.style.top = `${within(y, height, innerHeight)}px`;
    element.style.visibility = 'visible';
    const field = element.querySelector<HTMLInputElement | HTMLSelectElement>('input, select');
    field?.focus();
    if (field instanceof HTMLInputElement) field.select();
  }, [item]);

  // The parent is told from an effect, since a component must not change another one's state while
  // rendering.
  useEffect(() => {
    if (!exists) onClose();
  }, [exists, onClose]);

  useEffect(() => {
    const listening = new AbortController();
    // Capturing on the window sees events before handlers deeper in the page can stop them. The
    // shared signal lets a single abort remove both listeners.
    const options = { capture: true, signal: listening.signal };
    window.addEventListener(
      'pointerdown',
      ({ target }) => {
        // Presses inside the popup leave it open, and so do those on elements under .mu-rl-item,
        // whose own handlers can then act.
        if (!(target instanceof Element && target.closest('.mu-rl-pop, .mu-rl-item'))) onClose();
      },
      options,
    );
    window.addEventListener(
      'keydown',
      (event) => {
        const field = document.activeElement;
        // While an input is marked dirty, Escape passes through untouched and the popup stays
        // open. Otherwise the key is used up here, so that it doesn't also trigger something
        // underneath.
        const dirty = field instanceof HTMLInputElement && field.dataset.dirty !== undefined;
        if (event.key !== 'Escape' || dirty) return;
        event.preventDefault();
        event.stopPropagation();
        onClose();
      },
      options,
    );
    return () => listening.abort();
  }, [onClose]);

  if (!exists) return null;
  // The element sits in the body, but React events still bubble to the component's React parents.
  // Stopping pointerdown keeps a press in the popup from reaching them; the window listener above
  // has already run by then.
  return createPortal(
    <div
      ref={box}
      className="menu glass mu-rl-pop"
      role="dialog"
      aria-label={KIND_LABELS[kind]()}
      data-editor={kind}
      style={{ visibility: 'hidden' }}
      onPointerDown={(event) => event.stopPropagation()}
    >
      {kind === 'tempo' && <TempoFields id={id} off={!canEdit} />}
      {kind === 'meter' && <MeterFields id={id} off={!canEdit} />}
      {kind === 'chord' && <ChordFields id={id} off={!canEdit} />}
      {kind === 'section' && <SectionFields project={project} id={id} off={!canEdit} map={map} />}
      {!stays && (
        <button type="button" className="menu-item red" disabled={!canEdit} onClick={() => void deleteRulerItem(item)}>
          <span className="menu-icon">
            <Trash2 size={15} aria-hidden />
          </span>
          <span className="menu-label">{tx('删除')}</span>
        </button>
      )}
    </div>,
    document.body,
  );
}

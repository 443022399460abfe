import type { PageRect } from '@lumivane/core/formats';
import type { InkText, Stroke } from '@lumivane/core/ink';
import { type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import { INK_UNITS } from '../../reading/index.ts';
import { chooseTool, useInkStore } from '../tools/store.ts';
import { extentOf, type InkChange, type InkContent, newText, PAGE_BASE, putText } from './content.ts';
import { writeWithPointer } from './pointer.ts';
import { placed, Selection } from './Selection.tsx';
import { Strokes } from './Strokes.tsx';
import { TextBox } from './TextBox.tsx';
import { type InkSlice, type InkTarget, inkTargets, shows } from './targets.ts';

export interface InkLayerProps {
  /** Id of the set whose pictures the text boxes name. */
  set: string;
  ink: Stroke[];
  texts?: InkText[];
  /** Makes a change in what the page, band or canvas holds by then, as one step to undo. */
  onEdit: (change: InkChange, label: string) => void;
  /** Of a page or band, in pixels: the layer fills its positioned parent. */
  width?: number;
  /** Of a canvas: the layer lies at the origin of the moved world, and takes the presses on this element. */
  stage?: RefObject<HTMLElement | null>;
  /** Of a page that is cut apart. The layer still gets, and is as large as, the whole page. */
  slice?: InkSlice;
  /** It holds strokes only. */
  noText?: boolean;
  /** Presses are left to something else, although handwriting is on. */
  paused?: boolean;
  sizeFactor?: number;
}

const TEXT_WIDTH = 0.5;
let targets = 0;

/** The handwriting and text boxes of one page, band or canvas, and the writing on it while handwriting is on. */
export function InkLayer(props: InkLayerProps) {
  const { set, ink, texts, width: unit = INK_UNITS, stage, slice, paused } = props;
  const layer = useRef<HTMLDivElement>(null);
  const [preview, setPreview] = useState<InkContent | null>(null);
  const [selected, select] = useState<ReadonlySet<string> | null>(null);
  const [editing, setEditing] = useState<InkText | null>(null);
  const [busy, setBusy] = useState<PageRect | null>(null);
  const tool = useInkStore((state) => (state.active && !paused ? state.tool : undefined));
  const finger = useInkStore((state) => state.finger);
  const target = useTarget(layer, props, { busy: setBusy, preview: setPreview, select });
  const writes = tool !== undefined;

  useEffect(() => {
    if (!target || !writes) return;
    const placeText = (x: number, y: number) => {
      if (!target.textBase) return;
      const left = target.bounded ? Math.min(1 - TEXT_WIDTH, Math.max(0, x)) : x;
      setEditing(newText(left, y, TEXT_WIDTH, target.textBase));
      chooseTool('pen');
    };
    return writeWithPointer(stage?.current ?? target.element, { target, placeText });
  }, [target, writes, stage]);

  const shown = preview ?? { ink, texts };
  const strokes = useMemo(
    () => (slice ? shown.ink.filter((stroke) => shows({ slice }, ...extentOf(stroke))) : shown.ink),
    [shown.ink, slice],
  );
  const boxes = shown.texts ?? [];
  const base = stage ? INK_UNITS : PAGE_BASE;
  return (
    <div
      ref={layer}
      className={stage ? 'ink-layer unbounded' : 'ink-layer'}
      data-ink-target={target?.id}
      data-tool={tool}
      data-finger={finger || undefined}
      style={{ width: unit }}
    >
      <Strokes ink={strokes} />
      {writes && !stage && <div className="ink-surface" />}
      <div
        className={!paused && (!tool || tool === 'text') ? 'ink-texts editable' : 'ink-texts'}
        style={{ scale: unit / base }}
      >
        {(editing && !boxes.some(({ id }) => id === editing.id) ? [...boxes, editing] : boxes).map((box) => (
          <TextBox
            key={box.id}
            set={set}
            box={box}
            base={base}
            editing={box.id === editing?.id}
            byFinger={tool === 'text'}
            onEditing={(on) => setEditing(on ? box : null)}
            onChange={(changed, label, before) => props.onEdit(putText(changed, before), label)}
          />
        ))}
      </div>
      {writes && <svg className="ink-svg ink-trace" viewBox="0 0 1 1" aria-hidden />}
      {busy && <div className="ink-busy" style={placed(busy, unit)} />}
      {target && selected && tool === 'lasso' && (
        <Selection target={target} ids={selected} content={shown} unit={unit} />
      )}
    </div>
  );
}

/** Makes the layer known as a target while it shows. */
function useTarget(
  layer: RefObject<HTMLElement | null>,
  props: InkLayerProps,
  display: Pick<InkTarget, 'busy' | 'preview' | 'select'>,
): InkTarget | null {
  const [target, setTarget] = useState<InkTarget | null>(null);
  const { ink, texts, onEdit, stage, slice, noText, sizeFactor = 1 } = props;
  const textBase = noText ? undefined : stage ? INK_UNITS : PAGE_BASE;
  const current = { content: { ink, texts }, edit: onEdit, bounded: !stage, textBase, sizeFactor, slice, ...display };
  if (target) Object.assign(target, current);
  // biome-ignore lint/correctness/useExhaustiveDependencies: later renders bring it up to date
  useEffect(() => {
    const made = { ...current, id: `t${++targets}`, element: layer.current! };
    inkTargets.set(made.id, made);
    setTarget(made);
    return () => void inkTargets.delete(made.id);
  }, []);
  return target;
}

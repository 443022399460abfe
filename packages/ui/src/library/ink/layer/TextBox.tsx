import { tx } from '@lumivane/core/i18n';
import type { InkText } from '@lumivane/core/ink';
import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { useSaveAtRest, useSaveOnLeaving } from '../../../frame/app/index.ts';
import { isComposing, isWindowLeft } from '../../../kit/controls/index.ts';
import { MarkdownCard } from '../../../text/markdown/index.ts';
import { rounded } from './content.ts';
import { dragInLayer } from './drag.ts';

const LEAST_WIDTH = 0.06;

interface TextBoxProps {
  set: string;
  box: InkText;
  /** Pixels of one unit, before the boxes are scaled with their page. */
  base: number;
  editing: boolean;
  /** A finger holds it too, and does not scroll. */
  byFinger: boolean;
  onEditing: (editing: boolean) => void;
  /** `before` are the texts that the field has held, the one that new words were typed into last. */
  onChange: (box: InkText, label: string, before?: string[]) => void;
}

/** Typed words among the handwriting: a click edits them, a drag moves them, the right edge sets their width. */
export function TextBox({ set, box, base, editing, byFinger, onEditing, onChange }: TextBoxProps) {
  const [dragged, setDragged] = useState<InkText | null>(null);
  const scrolls = (pointerType: string) => pointerType === 'touch' && !byFinger;
  const drag = (change: (dx: number, dy: number) => Partial<InkText>) => (down: PointerEvent<HTMLElement>) => {
    if (scrolls(down.pointerType)) return;
    dragInLayer(down, {
      show: (offset) => setDragged(offset && { ...box, ...change(...offset) }),
      drop: (offset) => onChange({ ...box, ...change(...offset) }, tx('移动文本框')),
      click: () => onEditing(true),
    });
  };
  const move = drag((dx, dy) => ({ x: rounded(box.x + dx), y: rounded(box.y + dy) }));
  const resize = drag((dx) => ({ w: rounded(Math.max(LEAST_WIDTH, box.w + dx)) }));
  const { x, y, w } = dragged ?? box;
  return (
    // biome-ignore lint/a11y: boxes lie among handwriting, which is a matter of the pointer
    <div
      className={editing ? 'ink-text ink-own' : 'ink-text'}
      data-ink-text={box.id}
      style={{ left: x * base, top: y * base, width: w * base }}
      onPointerDown={editing ? (event) => event.stopPropagation() : move}
      onClick={({ nativeEvent }) =>
        !editing && scrolls((nativeEvent as globalThis.PointerEvent).pointerType) && onEditing(true)
      }
    >
      {editing ? (
        <TextEditor
          initial={box.text}
          onSave={(text, before) => onChange({ ...box, text }, text.trim() ? tx('文本框') : tx('删除文本框'), before)}
          onLeave={() => onEditing(false)}
        />
      ) : (
        <>
          <MarkdownCard text={box.text} set={set} webImages />
          <i className="ink-text-edge" onPointerDown={resize} />
        </>
      )}
    </div>
  );
}

interface TextEditorProps {
  initial: string;
  onSave(text: string, before: string[]): void;
  onLeave(): void;
}

function TextEditor({ initial, onSave, onLeave }: TextEditorProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const saved = useRef([initial]);
  const save = () => {
    const text = field.current?.value;
    if (text === undefined || text === saved.current.at(-1)) return;
    onSave(text, saved.current);
    saved.current = [...saved.current, text];
  };
  const typed = useSaveOnLeaving(save);
  // Without words the box would go while it is written in.
  const rest = () => field.current?.value.trim() && save();
  const rests = useSaveAtRest(rest);
  useEffect(() => {
    const area = field.current!;
    area.focus({ preventScroll: true });
    area.selectionStart = area.value.length;
  }, []);
  return (
    <textarea
      ref={field}
      defaultValue={initial}
      aria-label={tx('文本框')}
      placeholder={tx('写字，支持 Markdown 和 $公式$')}
      onInput={() => {
        typed();
        rests();
      }}
      onMouseDown={(event) => event.stopPropagation()}
      onBlur={(event) => {
        if (isWindowLeft(event)) return void rest();
        save();
        onLeave();
      }}
      onKeyDown={(event) => {
        const isDone = event.key === 'Escape' || (event.key === 'Enter' && (event.metaKey || event.ctrlKey));
        if (!isDone || isComposing(event.nativeEvent)) return;
        event.stopPropagation();
        event.currentTarget.blur();
      }}
    />
  );
}

import { tx } from '@lumivane/core/i18n';
import { ArrowUp, Square } from 'lucide-react';
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useState,
} from 'react';
import { IconButton, isCopiedText } from '../../kit/controls/index.ts';
import { RunningBorder } from '../../kit/glass/index.ts';
import type { SlashItem } from '../chat-places/index.ts';
import { AttachmentStrip } from './AttachmentStrip.tsx';
import { recallDraft, setDraftText, useDraft } from './drafts.ts';
import { GrowingTextBox } from './GrowingTextBox.tsx';
import { type ComposerKeys, composerKeyDown, type SendMode } from './keys.ts';
import { SlashMenu } from './SlashMenu.tsx';

interface WritingFieldProps {
  /** Of the draft. */
  sessionKey: string;
  field: RefObject<HTMLTextAreaElement | null>;
  placeholder: string;
  /** Somebody works on an answer, which can be stopped. */
  running: boolean;
  /** There is nothing to send. */
  blank: boolean;
  /** Shown above the box until the text changes, unless Escape has closed them. */
  suggestions: readonly SlashItem[];
  onPick: (item: SlashItem) => void;
  onSend: (mode: SendMode) => void;
  onStop: () => void;
  /** Before `onStop`: whether Escape was needed for something else. */
  onEscape?: () => boolean;
  onFiles?: (files: FileList) => void;
  keys?: Pick<ComposerKeys, 'cyclePerm' | 'backspace' | 'toCard'>;
  /** Gets each key first, and takes it by preventing its default. */
  onKey?: (event: KeyboardEvent, hasMenu: boolean) => void;
  chips?: ReactNode;
  /** Controls at the left and at the right of the row below. */
  start?: ReactNode;
  end?: ReactNode;
}

const keepFocus = (event: { preventDefault(): void }) => event.preventDefault();

/** The box in which every conversation's messages are written, with its suggestions and its send and stop buttons. */
export function WritingField(props: WritingFieldProps) {
  const { sessionKey, field, placeholder, running, blank, suggestions, onPick, onSend, onStop, keys, onKey } = props;
  const menuId = useId();
  const text = useDraft(sessionKey, (draft) => draft.text);
  const caret = useDraft(sessionKey, (draft) => draft.caret);
  /** Holds for one text only: typing on opens the menu again, at its first row. */
  const [menu, setMenu] = useState({ text, selected: 0, closed: false });
  if (menu.text !== text) setMenu({ text, selected: 0, closed: false });
  const items = menu.closed ? [] : [...suggestions];
  const selected = Math.min(menu.selected, items.length - 1);
  useEffect(() => void recallDraft(sessionKey), [sessionKey]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a text that was not typed here takes the caret to its end
  useLayoutEffect(() => {
    const box = field.current!;
    if (caret !== undefined && box.selectionEnd !== caret) box.setSelectionRange(caret, caret);
  }, [text, caret]);
  const select = (index: number) => setMenu({ ...menu, selected: index });
  const pick = (index: number) => onPick(items[index]!);
  const close = () => setMenu({ ...menu, closed: true });
  const send = (mode: SendMode) => !blank && onSend(mode);

  const leave = () => {
    if (props.onEscape?.()) return;
    if (running) onStop();
    else field.current?.blur();
  };
  const onPaste = (event: ClipboardEvent) => {
    const { files } = event.clipboardData;
    const [plain, html] = ['text/plain', 'text/html'].map((type) => event.clipboardData.getData(type));
    if (files.length === 0 || !props.onFiles || isCopiedText(plain!, html!)) return;
    event.preventDefault();
    props.onFiles(files);
  };
  return (
    <div className="composer">
      <RunningBorder on={running} />
      <SlashMenu id={menuId} items={items} selected={selected} onPick={pick} onHover={select} />
      {props.chips}
      <AttachmentStrip sessionKey={sessionKey} />
      <GrowingTextBox
        ref={field}
        className="vibe-text"
        aria-label={tx('消息')}
        aria-controls={items.length > 0 ? menuId : undefined}
        aria-activedescendant={items.length > 0 ? `${menuId}-${selected}` : undefined}
        placeholder={placeholder}
        value={text}
        onChange={(value) => setDraftText(sessionKey, value, field.current?.selectionEnd)}
        onPaste={onPaste}
        onKeyDown={(event) => {
          onKey?.(event, items.length > 0);
          if (event.defaultPrevented) return event.stopPropagation();
          composerKeyDown(event, {
            ...keys,
            menu: items.length > 0 ? { count: items.length, selected, select, pick, close } : undefined,
            send,
            escape: leave,
          });
        }}
      />
      <div className="composer-row">
        {props.start}
        <span className="composer-gap" />
        {props.end}
        {running && (
          <IconButton
            label={tx('停止（Esc）')}
            className={blank ? 'composer-go stop' : 'composer-go stop quiet'}
            onMouseDown={keepFocus}
            onClick={onStop}
          >
            <Square size={11} fill="currentColor" aria-hidden />
          </IconButton>
        )}
        {!(running && blank) && (
          <IconButton
            label={running ? tx('排队，这一轮结束后发送') : tx('发送')}
            className="composer-go"
            disabled={blank}
            onMouseDown={keepFocus}
            onClick={(event) => send(event.altKey ? 'steer' : 'followUp')}
          >
            <ArrowUp size={16} strokeWidth={2.4} aria-hidden />
          </IconButton>
        )}
      </div>
    </div>
  );
}

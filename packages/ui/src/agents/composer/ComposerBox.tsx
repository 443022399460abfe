import { tx } from '@lumivane/core/i18n';
import { ArrowUp, Square } from 'lucide-react';
import {
  type ClipboardEvent,
  type DragEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useId,
  useRef,
  useState,
} from 'react';
import { useAppStore, useMayDo } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { RunningBorder } from '../../kit/glass/index.ts';
import { returnUnsent, stopTurn, useApprovalList, useSession } from '../chat/index.ts';
import type { SlashItem } from '../chat-places/index.ts';
import { isPhoneShell, useFocusRequest } from '../thread/index.ts';
import { type AttachKind, AttachMenu } from './AttachMenu.tsx';
import { AttachmentStrip } from './AttachmentStrip.tsx';
import { attachFiles, takeBackRestored } from './attachments.ts';
import { isBlank, recallDraft, setDraftText, useDraft } from './drafts.ts';
import { GrowingTextBox } from './GrowingTextBox.tsx';
import { composerKeyDown, type SendMode } from './keys.ts';
import { cyclePerm } from './PermPicker.tsx';
import { SlashMenu } from './SlashMenu.tsx';

interface ComposerBoxProps {
  sessionKey: string;
  placeholder: string;
  suggestions: SlashItem[];
  onPick: (item: SlashItem) => void;
  /** Called only while the draft holds something; takes it with `takeDraft`. */
  onSend: (mode: SendMode) => void;
  /** What goes out with the message besides the draft. */
  chips?: ReactNode;
  /** Gets the `chips` of a message that comes back. */
  onChipsBack?: (sessionKey: string, chips: object) => void;
  /** Given while a skill is chosen, which can be sent without any text. */
  onDropSkill?: () => void;
  /** Controls after the attach button, and before the send button. */
  start?: ReactNode;
  end?: ReactNode;
  /** Gets each key first, and takes it by preventing its default. `busy`: a menu or a card has a use for the arrows. */
  onKey?: (event: KeyboardEvent, busy: boolean) => void;
}

function chooseFiles(key: string, kind: AttachKind): void {
  const input = document.createElement('input');
  input.type = 'file';
  input.multiple = kind !== 'camera';
  if (kind !== 'file') input.accept = 'image/png,image/jpeg,image/gif,image/webp,image/bmp,image/avif';
  if (kind === 'camera') input.capture = 'environment';
  input.onchange = () => attachFiles(key, input.files ?? [], kind === 'file' ? 'file' : 'image');
  input.click();
}

const carriesFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files');

/** Lets an element take dropped files into a conversation's draft. */
export function useFileDrop(key: string) {
  const [over, setOver] = useState(false);
  return {
    'data-dropping': over ? '' : undefined,
    onDragOver(event: DragEvent) {
      if (!carriesFiles(event)) return;
      event.preventDefault();
      setOver(true);
    },
    onDragLeave(event: DragEvent) {
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false);
    },
    onDrop(event: DragEvent) {
      if (!carriesFiles(event)) return;
      event.preventDefault();
      setOver(false);
      const items = [...event.dataTransfer.items].filter(({ kind }) => kind === 'file');
      const files = items.filter((item) => !item.webkitGetAsEntry()?.isDirectory);
      if (files.length < items.length) useAppStore.getState().showToast(tx('文件夹不能当附件，可以把它选作项目'));
      attachFiles(
        key,
        files.flatMap((item) => item.getAsFile() ?? []),
      );
    },
  };
}

/** Takes the keyboard to the conversation's waiting card, and back when that is answered. */
function useWayToCard(key: string, field: RefObject<HTMLTextAreaElement | null>) {
  const approval = useApprovalList(({ list }) => list.find(({ k }) => k === key)?.card.id);
  const question = useSession(
    key,
    ({ messages }) => messages.at(-1)?.asks?.find(({ status }) => status === 'wait')?.id,
  );
  const card = approval ?? question;
  const visited = useRef<typeof card>(undefined);
  useEffect(() => {
    if (visited.current === undefined || visited.current === card) return;
    visited.current = undefined;
    if (document.activeElement === document.body) field.current?.focus();
  }, [card, field]);
  return {
    asking: card !== undefined,
    toCard() {
      const boxes = [...document.querySelectorAll<HTMLElement>(`.ask-card[data-card="${CSS.escape(String(card))}"]`)];
      visited.current = card;
      // The box, not one of its buttons: an Enter that follows by habit answers nothing.
      boxes.find((box) => box.checkVisibility())?.focus();
    },
  };
}

/** Stands in the composer's place on a phone that may only look. */
export const LookingOnly = () => (
  <p className="composer-closed">
    {tx('这台设备只能看。要在这里发消息，请在电脑上的「设置 → 手机远程」里把它改成「能操作」。')}
  </p>
);

/** The box in which a message is written, with its attachments, suggestions and controls. */
export const ComposerBox = (props: ComposerBoxProps) =>
  useMayDo('operate') ? <WritingBox {...props} /> : <LookingOnly />;

function WritingBox(props: ComposerBoxProps) {
  const { sessionKey, placeholder, suggestions, onPick, onSend, chips, onChipsBack, onDropSkill, start, end } = props;
  const field = useRef<HTMLTextAreaElement>(null);
  const menuId = useId();
  const text = useDraft(sessionKey, (draft) => draft.text);
  const blank = useDraft(sessionKey, isBlank) && !onDropSkill;
  const running = useSession(sessionKey, (session) => session.running);
  const restoring = useSession(sessionKey, (session) => session.restore !== undefined);
  const wantsFocus = useFocusRequest(({ key }) => key === sessionKey);
  /** Holds for one text only: typing on opens the menu again, at its first row. */
  const [menu, setMenu] = useState({ text, selected: 0, closed: false });
  if (menu.text !== text) setMenu({ text, selected: 0, closed: false });
  const [attaching, setAttaching] = useState(false);
  const items = menu.closed || attaching ? [] : suggestions;
  const selected = Math.min(menu.selected, items.length - 1);

  const { asking, toCard } = useWayToCard(sessionKey, field);

  useEffect(() => {
    void recallDraft(sessionKey);
    returnUnsent(sessionKey);
  }, [sessionKey]);
  useEffect(() => {
    if (restoring) takeBackRestored(sessionKey, onChipsBack);
  }, [restoring, sessionKey, onChipsBack]);
  useEffect(() => {
    const box = field.current;
    if (!wantsFocus || !box) return;
    useFocusRequest.setState({ key: null });
    box.focus({ preventScroll: true });
    box.setSelectionRange(box.value.length, box.value.length);
  }, [wantsFocus]);

  const send = (mode: SendMode) => !blank && onSend(mode);
  const select = (index: number) => setMenu({ ...menu, selected: index });
  const pick = (index: number) => onPick(items[index]!);
  const close = () => setMenu({ ...menu, closed: true });
  const onEscape = () => {
    if (attaching) setAttaching(false);
    else if (running) void stopTurn(sessionKey);
    else field.current?.blur();
  };
  const onPaste = (event: ClipboardEvent) => {
    const { files, types } = event.clipboardData;
    // Office programs put a picture of the copied text beside the text itself.
    if (files.length === 0 || (types.includes('text/plain') && types.includes('text/html'))) return;
    event.preventDefault();
    attachFiles(sessionKey, files);
  };
  const keepFocus = (event: { preventDefault(): void }) => event.preventDefault();

  return (
    <div className="composer">
      <RunningBorder on={running} />
      <SlashMenu id={menuId} items={items} selected={selected} onPick={pick} onHover={select} />
      {chips}
      <AttachmentStrip sessionKey={sessionKey} />
      <GrowingTextBox
        ref={field}
        className="vibe-text"
        aria-label={tx('消息')}
        aria-controls={items.length > 0 ? menuId : undefined}
        aria-activedescendant={items.length > 0 ? `${menuId}-${selected}` : undefined}
        placeholder={asking && !isPhoneShell() ? tx('按 ↑ 再按 Tab 去回答，或者接着说') : placeholder}
        value={text}
        onChange={(value) => setDraftText(sessionKey, value)}
        onPaste={onPaste}
        onKeyDown={(event) => {
          props.onKey?.(event, items.length > 0 || asking);
          if (event.defaultPrevented) return event.stopPropagation();
          composerKeyDown(event, {
            menu: items.length > 0 ? { count: items.length, selected, select, pick, close } : undefined,
            cyclePerm: () => cyclePerm(sessionKey),
            send,
            backspace: text === '' ? onDropSkill : undefined,
            toCard: asking && text === '' ? toCard : undefined,
            escape: onEscape,
          });
        }}
      />
      <div className="composer-row">
        <AttachMenu
          sessionKey={sessionKey}
          open={attaching}
          setOpen={setAttaching}
          onPick={(kind) => chooseFiles(sessionKey, kind)}
        />
        {start}
        <span className="composer-gap" />
        {end}
        {running && (
          <IconButton
            label={tx('停止（Esc）')}
            className={blank ? 'composer-go stop' : 'composer-go stop quiet'}
            onMouseDown={keepFocus}
            onClick={() => void stopTurn(sessionKey)}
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

import { tx } from '@lumivane/core/i18n';
import { type DragEvent, type KeyboardEvent, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { isPhoneShell, useAppStore, useMayDo } from '../../frame/app/index.ts';
import { droppedFiles, isWholePage, mayTakeFocus } from '../../kit/controls/index.ts';
import { returnUnsent, stopTurn, useApprovalList, useSession } from '../chat/index.ts';
import type { SlashItem } from '../chat-places/index.ts';
import { useFocusRequest } from '../thread/index.ts';
import { type AttachKind, AttachMenu } from './AttachMenu.tsx';
import { attachFiles, followRestored, takeBackRestored } from './attachments.ts';
import { isBlank, useDraft } from './drafts.ts';
import type { SendMode } from './keys.ts';
import { completeFile, useFileItems } from './mentions.ts';
import { cyclePerm } from './PermPicker.tsx';
import { WritingField } from './WritingField.tsx';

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
  /** False where Shift+Tab passes over the level "plan". */
  canPlan?: boolean;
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
export function useFileDrop(key: string, attach: (key: string, files: File[]) => void = attachFiles) {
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
    async onDrop(event: DragEvent) {
      if (!carriesFiles(event)) return;
      event.preventDefault();
      setOver(false);
      const { files, hasFolder } = await droppedFiles(event.dataTransfer);
      if (hasFolder) useAppStore.getState().showToast(tx('文件夹不能当附件，可以把它选作项目'));
      attach(key, files);
    },
  };
}

/** Takes the keyboard to the waiting card, and back when that is answered. */
export function useWayToCard(card: string | number | undefined, field: RefObject<HTMLTextAreaElement | null>) {
  const visited = useRef<typeof card>(undefined);
  useEffect(() => {
    if (visited.current === undefined || visited.current === card) return;
    visited.current = undefined;
    if (isWholePage(document.activeElement)) field.current?.focus();
  }, [card, field]);
  if (card === undefined) return undefined;
  return () => {
    const boxes = [...document.querySelectorAll<HTMLElement>(`.ask-card[data-card="${CSS.escape(String(card))}"]`)];
    visited.current = card;
    // The box, not one of its buttons: an Enter that follows by habit answers nothing.
    boxes.find((box) => box.checkVisibility())?.focus();
  };
}

/** Stands in the composer's place on a phone that may only look. */
export const LookingOnly = () => (
  <p className="composer-closed">
    {tx('这台设备只能看。要在这里发消息，请在电脑上的「设置 → 手机远程」里把它改成「能操作」。')}
  </p>
);

/** The box in which a message is written, with its attachments, suggestions, the files behind `@` and its controls. */
export const ComposerBox = (props: ComposerBoxProps) =>
  useMayDo('operate') ? <WritingBox {...props} /> : <LookingOnly />;

function WritingBox(props: ComposerBoxProps) {
  const { sessionKey, placeholder, suggestions, onPick, onSend, chips, onChipsBack, onDropSkill, start, end } = props;
  const field = useRef<HTMLTextAreaElement>(null);
  const isEmpty = useDraft(sessionKey, (draft) => draft.text === '');
  const blank = useDraft(sessionKey, isBlank) && !onDropSkill;
  const running = useSession(sessionKey, (session) => session.running);
  const restoring = useSession(sessionKey, (session) => session.restore !== undefined);
  const wantsFocus = useFocusRequest(({ key }) => key === sessionKey);
  const [attaching, setAttaching] = useState(false);
  const approval = useApprovalList(({ list }) => list.find(({ k }) => k === sessionKey)?.card.id);
  const question = useSession(
    sessionKey,
    ({ messages }) => messages.at(-1)?.asks?.find(({ status }) => status === 'wait')?.id,
  );
  const toCard = useWayToCard(approval ?? question, field);
  const files = useFileItems(sessionKey);
  const offered = suggestions.length > 0 ? suggestions : files;

  useEffect(() => {
    returnUnsent(sessionKey).catch(console.warn);
  }, [sessionKey]);
  useEffect(followRestored, []);
  useEffect(() => {
    if (restoring) takeBackRestored(sessionKey, onChipsBack);
  }, [restoring, sessionKey, onChipsBack]);
  useEffect(() => {
    const box = field.current;
    if (!wantsFocus || !box) return;
    useFocusRequest.setState({ key: null });
    // Who writes there already keeps the place, and what is selected.
    if (document.activeElement === box || !mayTakeFocus()) return;
    box.focus({ preventScroll: true });
    box.setSelectionRange(box.value.length, box.value.length);
  }, [wantsFocus]);

  return (
    <WritingField
      sessionKey={sessionKey}
      field={field}
      placeholder={toCard && !isPhoneShell() ? tx('按 ↑ 再按 Tab 去回答，或者接着说') : placeholder}
      running={running}
      blank={blank}
      suggestions={attaching ? [] : offered}
      onPick={(item) => (item.kind === 'file' ? completeFile(sessionKey, item.name) : onPick(item))}
      onSend={onSend}
      onStop={() => void stopTurn(sessionKey)}
      onEscape={() => {
        setAttaching(false);
        return attaching;
      }}
      onFiles={(files) => attachFiles(sessionKey, files)}
      keys={{
        cyclePerm: () => cyclePerm(sessionKey, props.canPlan),
        backspace: isEmpty ? onDropSkill : undefined,
        toCard,
      }}
      onKey={props.onKey && ((event, hasMenu) => props.onKey!(event, hasMenu || toCard !== undefined))}
      chips={chips}
      start={
        <>
          <AttachMenu
            sessionKey={sessionKey}
            open={attaching}
            setOpen={setAttaching}
            onPick={(kind) => chooseFiles(sessionKey, kind)}
          />
          {start}
        </>
      }
      end={end}
    />
  );
}

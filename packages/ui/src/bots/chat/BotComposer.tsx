/*
 * Draws the foot of a bot's chat: the helpers still at work, the messages waiting in the queue,
 * and the box for the next one. Text and files gather in a draft under `draftKey(botId, chatId)`,
 * so the box, the drop target and the sending meet through that key and not through props. Queue
 * changes and stops go out as requests through `tryBots`, while the rows are read from the bots
 * store. Without the right to operate, `LookingOnly` takes the place of the box.
 */
import { type BotId, GROUP_OWNER } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { Paperclip } from 'lucide-react';
import { memo, useEffect, useRef } from 'react';
import {
  addAttachments,
  completeMention,
  goOnHint,
  isBlank,
  LookingOnly,
  mentionOf,
  newAttachment,
  QueueList,
  Underway,
  useDraft,
  useFileDrop,
  useWayToCard,
  WritingField,
} from '../../agents/composer/index.ts';
import { isPhoneShell, useMayDo } from '../../frame/app/index.ts';
import { IconButton, mayTakeFocus } from '../../kit/controls/index.ts';
import { tryBots, useBotsStore } from '../store/index.ts';
import { Helpers } from './Helpers.tsx';
import { draftKey, sendFromComposer, withdrawQueued } from './send.ts';

interface BotComposerProps {
  botId: BotId;
  chatId: string | undefined;
  placeholder: string;
  running: boolean;
  /** Of a group: who can be addressed. */
  members?: readonly { name: string; label?: string }[];
}

function Queue({ botId, chatId }: { botId: BotId; chatId: string }) {
  // A chat that the store doesn't hold counts as one with an empty queue that isn't stopped.
  const { queued = [], stopped } = useBotsStore(({ chats }) => chats[chatId]) ?? {};
  // `steer` names one waiting message by its id; `go` is for the whole queue, and then `id` is
  // left out altogether.
  const change = (change: 'steer' | 'go', id?: string) =>
    void tryBots('chat.queue', { chatId, change, ...(id !== undefined && { id }) });
  return (
    <QueueList
      items={queued.map((words) => {
        // Two images and one file give 3; a message without either list gives 0.
        const attached = (words.images?.length ?? 0) + (words.files?.length ?? 0);
        return { ...words, attached, ...(stopped && { push: 'none' as const }) };
      })}
      onPush={({ id }) => change('steer', id)}
      onEdit={(words) => void withdrawQueued(botId, chatId, words)}
      onDrop={(words) => void withdrawQueued(botId, chatId, words, true)}
      onResume={stopped && (() => change('go'))}
    />
  );
}

/** A bot takes files of any kind. */
const attachTo = (key: string, files: Iterable<File>): void =>
  addAttachments(
    key,
    [...files].map((file) =>
      newAttachment({ kind: file.type.startsWith('image/') ? 'image' : 'file', name: file.name, file }),
    ),
  );

/** Lets an element take dropped files into the next message to a bot. */
export const useDropForBot = (botId: BotId, chatId: string | undefined) =>
  useFileDrop(draftKey(botId, chatId), attachTo);

function WritingBox({ botId, chatId, placeholder, running, members = [] }: BotComposerProps) {
  const key = draftKey(botId, chatId);
  const field = useRef<HTMLTextAreaElement>(null);
  const blank = useDraft(key, isBlank);
  const begun = useDraft(key, mentionOf)?.toLowerCase();
  const isGroup = botId === GROUP_OWNER;
  // The way leads to the first card pending in this chat; without one the id is undefined.
  const toCard = useWayToCard(
    useBotsStore(({ pending }) => pending.find((one) => one.chatId === chatId)?.card.id),
    field,
  );
  const attach = (files: Iterable<File>) => attachTo(key, files);
  // A new input for each choice starts without a value, so choosing the same file twice in a row
  // still fires `onchange`.
  const choose = () => {
    const input = document.createElement('input');
    input.type = 'file';
    input.multiple = true;
    input.onchange = () => attach(input.files ?? []);
    input.click();
  };
  // Undefined means that nobody is being addressed. An empty string would suggest all members;
  // "An" is lowered to "an" and finds "Anna" but not "Joanna".
  const called = begun === undefined ? [] : members.filter(({ name }) => name.toLowerCase().startsWith(begun));
  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat begins with the keyboard in its composer
  useEffect(() => {
    // On a phone, focus would typically bring up the on-screen keyboard. `preventScroll` keeps the
    // page where it is.
    if (!isPhoneShell() && mayTakeFocus()) field.current?.focus({ preventScroll: true });
  }, [key]);
  // A group gets neither `onFiles` nor the paperclip, and keeps its own placeholder while running.
  return (
    <WritingField
      sessionKey={key}
      field={field}
      placeholder={running && !isGroup ? goOnHint() : placeholder}
      running={running}
      blank={blank}
      suggestions={called.map(({ name, label = '' }) => ({ name, desc: label, kind: 'reference' }))}
      onPick={({ name }) => completeMention(key, name)}
      onSend={(mode) => sendFromComposer(botId, chatId, mode === 'steer')}
      onStop={() => chatId && void tryBots('chat.stop', { chatId })}
      keys={{ toCard }}
      {...(!isGroup && {
        onFiles: attach,
        start: (
          <IconButton label={tx('附加文件')} onClick={choose}>
            <Paperclip size={16} aria-hidden />
          </IconButton>
        ),
      })}
    />
  );
}

/** Where the owner writes to a bot, or to a group of them. */
export const BotComposer = memo(function BotComposer(props: BotComposerProps) {
  const mayWrite = useMayDo('operate');
  const helpers = useBotsStore(({ chats }) => chats[props.chatId ?? '']?.helpers);
  return (
    <div className="vibe-foot">
      {props.chatId && helpers && <Helpers chatId={props.chatId} helpers={helpers} />}
      {props.chatId && <Queue botId={props.botId} chatId={props.chatId} />}
      <Underway sessionKey={draftKey(props.botId, props.chatId)} />
      {mayWrite ? <WritingBox {...props} /> : <LookingOnly />}
    </div>
  );
});

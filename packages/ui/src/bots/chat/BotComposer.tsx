import { type BotId, GROUP_OWNER } from '@lumivane/core/bots';
import { glyphShortcuts, tx } from '@lumivane/core/i18n';
import { Paperclip } from 'lucide-react';
import { useEffect, useRef } from 'react';
import {
  addAttachments,
  draftOf,
  isBlank,
  LookingOnly,
  newAttachment,
  QueueList,
  setDraftText,
  useDraft,
  WritingField,
} from '../../agents/composer/index.ts';
import { isPhoneShell } from '../../agents/thread/index.ts';
import { useMayDo } from '../../frame/app/index.ts';
import { IconButton, mayTakeFocus } from '../../kit/controls/index.ts';
import { tryBots, useBotsStore } from '../store/index.ts';
import { Helpers } from './Helpers.tsx';
import {
  draftKey,
  isFree,
  queuedSends,
  sendFromComposer,
  sendNextQueued,
  steerQueued,
  withdrawQueued,
} from './send.ts';

interface BotComposerProps {
  botId: BotId;
  chatId: string | undefined;
  placeholder: string;
  running: boolean;
  /** Of a group: who can be addressed. */
  members?: readonly { name: string; label?: string }[];
}

function Queue({ botId, chatId }: { botId: BotId; chatId: string }) {
  const items = queuedSends.use()[chatId] ?? [];
  return (
    <QueueList
      items={items.map(({ id, text, images, files }) => ({ id, text, attached: images.length + files.length }))}
      onPush={({ id }) => void steerQueued(chatId, id)}
      onEdit={({ id }) => void withdrawQueued(botId, chatId, id)}
      onDrop={({ id }) => void withdrawQueued(botId, chatId, id, true)}
    />
  );
}

/** A name that is being typed after an at sign, at the end of the text. */
const NAME = /(?<![\w.+-])@([^\s@]*)$/;

function WritingBox({ botId, chatId, placeholder, running, members = [] }: BotComposerProps) {
  const key = draftKey(botId, chatId);
  const field = useRef<HTMLTextAreaElement>(null);
  const blank = useDraft(key, isBlank);
  const begun = useDraft(key, ({ text }) => NAME.exec(text)?.[1]?.toLowerCase());
  const isGroup = botId === GROUP_OWNER;
  const attach = (files: Iterable<File>) =>
    addAttachments(
      key,
      [...files].map((file) =>
        newAttachment({ kind: file.type.startsWith('image/') ? 'image' : 'file', name: file.name, file }),
      ),
    );
  const choose = () => {
    const input = document.createElement('input');
    input.type = 'file';
    input.multiple = true;
    input.onchange = () => attach(input.files ?? []);
    input.click();
  };
  const called = begun === undefined ? [] : members.filter(({ name }) => name.toLowerCase().startsWith(begun));
  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat begins with the keyboard in its composer
  useEffect(() => {
    if (!isPhoneShell() && mayTakeFocus()) field.current?.focus({ preventScroll: true });
  }, [key]);
  const isIdle = useBotsStore(({ views }) => isFree(views[chatId ?? '']));
  useEffect(() => {
    if (chatId && isIdle) void sendNextQueued(chatId);
  }, [chatId, isIdle]);
  return (
    <WritingField
      sessionKey={key}
      field={field}
      placeholder={running && !isGroup ? glyphShortcuts(tx('接着说：Enter 排队，⌥Enter 插话')) : placeholder}
      running={running}
      blank={blank}
      suggestions={called.map(({ name, label = '' }) => ({ name, desc: label, kind: 'reference' }))}
      onPick={({ name }) => setDraftText(key, draftOf(key).text.replace(NAME, `@${name} `))}
      // The bots of a group take turns, so the host keeps what is said to them.
      onSend={(mode) => void sendFromComposer(botId, chatId, mode === 'steer' || isGroup)}
      onStop={() => chatId && void tryBots('chat.stop', { chatId })}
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
export function BotComposer(props: BotComposerProps) {
  const mayWrite = useMayDo('operate');
  const helpers = useBotsStore(({ chats }) => chats[props.chatId ?? '']?.helpers);
  return (
    <div className="vibe-foot">
      {props.chatId && helpers && <Helpers chatId={props.chatId} helpers={helpers} />}
      {props.chatId && <Queue botId={props.botId} chatId={props.chatId} />}
      {mayWrite ? <WritingBox {...props} /> : <LookingOnly />}
    </div>
  );
}

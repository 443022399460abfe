import type { BotId } from '@lumivane/core/bots';
import { glyphShortcuts, tx } from '@lumivane/core/i18n';
import { ArrowUp, Clock, CornerDownRight, Paperclip, Pencil, Square, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import {
  AttachmentStrip,
  addAttachments,
  GrowingTextBox,
  isBlank,
  LookingOnly,
  newAttachment,
  setDraftText,
  useDraft,
} from '../../agents/composer/index.ts';
import { isPhoneShell } from '../../agents/thread/index.ts';
import { isSendKey, useMayDo } from '../../frame/app/index.ts';
import { IconButton, isComposing } from '../../kit/controls/index.ts';
import { RunningBorder } from '../../kit/glass/index.ts';
import { tryBots } from '../store/index.ts';
import { draftKey, queuedSends, sendFromComposer, sendNextQueued, steerQueued, withdrawQueued } from './send.ts';

interface BotComposerProps {
  botId: BotId;
  chatId: string | undefined;
  name: string;
  running: boolean;
}

function Queue({ botId, chatId }: { botId: BotId; chatId: string }) {
  const items = queuedSends.use()[chatId] ?? [];
  if (items.length === 0) return null;
  return (
    <ul className="queue" aria-label={tx('排队的消息')}>
      {items.map(({ id, text, images, files }) => (
        <li key={id} className="queued">
          <Clock size={14} className="queued-icon" aria-hidden />
          <span className="queued-text" title={text}>
            {text}
          </span>
          {images.length + files.length > 0 && (
            <small>
              <Paperclip size={12} aria-hidden />
              {images.length + files.length}
            </small>
          )}
          <button
            type="button"
            className="dial queued-push"
            title={tx('不等这一轮结束，下一步就告诉它')}
            onClick={() => void steerQueued(chatId, id)}
          >
            <CornerDownRight size={13} aria-hidden />
            {tx('插话')}
          </button>
          <IconButton label={tx('撤回来修改')} onClick={() => void withdrawQueued(botId, chatId, id)}>
            <Pencil size={13} aria-hidden />
          </IconButton>
          <IconButton label={tx('不发了')} onClick={() => void withdrawQueued(botId, chatId, id, true)}>
            <X size={14} aria-hidden />
          </IconButton>
        </li>
      ))}
    </ul>
  );
}

function WritingBox({ botId, chatId, name, running }: BotComposerProps) {
  const key = draftKey(botId, chatId);
  const field = useRef<HTMLTextAreaElement>(null);
  const text = useDraft(key, (draft) => draft.text);
  const blank = useDraft(key, isBlank);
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
  const send = (steer: boolean) => !blank && void sendFromComposer(botId, chatId, steer);
  const stop = () => chatId && void tryBots('chat.stop', { chatId });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat begins with the keyboard in its composer
  useEffect(() => {
    if (!isPhoneShell()) field.current?.focus({ preventScroll: true });
  }, [key]);
  useEffect(() => {
    if (chatId && !running) void sendNextQueued(chatId);
  }, [chatId, running]);
  return (
    <div className="composer">
      <RunningBorder on={running} />
      <AttachmentStrip sessionKey={key} />
      <GrowingTextBox
        ref={field}
        className="vibe-text"
        aria-label={tx('消息')}
        placeholder={running ? glyphShortcuts(tx('接着说：Enter 排队，⌥Enter 插话')) : tx('跟 {name} 说…', { name })}
        value={text}
        onChange={(value) => setDraftText(key, value)}
        onPaste={(event) => {
          const { files, types } = event.clipboardData;
          if (files.length === 0 || types.includes('text/plain')) return;
          event.preventDefault();
          attach(files);
        }}
        onKeyDown={(event) => {
          const steers = event.key === 'Enter' && event.altKey && !event.shiftKey && !isComposing(event);
          if (!steers && !isSendKey(event)) return;
          event.preventDefault();
          event.stopPropagation();
          send(steers);
        }}
      />
      <div className="composer-row">
        <IconButton label={tx('附加文件')} onClick={choose}>
          <Paperclip size={16} aria-hidden />
        </IconButton>
        <span className="composer-gap" />
        {running && (
          <IconButton
            label={tx('停止')}
            className={blank ? 'composer-go stop' : 'composer-go stop quiet'}
            onClick={stop}
          >
            <Square size={11} fill="currentColor" aria-hidden />
          </IconButton>
        )}
        {!(running && blank) && (
          <IconButton
            label={running ? tx('排队，这一轮结束后发送') : tx('发送')}
            className="composer-go"
            disabled={blank}
            onClick={(event) => send(event.altKey)}
          >
            <ArrowUp size={16} strokeWidth={2.4} aria-hidden />
          </IconButton>
        )}
      </div>
    </div>
  );
}

/** Where the owner writes to a bot. */
export function BotComposer(props: BotComposerProps) {
  const mayWrite = useMayDo('operate');
  return (
    <div className="vibe-foot">
      {props.chatId && <Queue botId={props.botId} chatId={props.chatId} />}
      {mayWrite ? <WritingBox {...props} /> : <LookingOnly />}
    </div>
  );
}

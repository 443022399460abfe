/*
 * Draws what stands on the user's side of a conversation. A message with `auto` becomes a chip
 * that opens to the text that was sent; any other gets its attachments, a bubble that folds long
 * text, and a footer with actions. Pictures are looked up in the collection of the surrounding
 * place and files are opened under its root, while registered slots add further content and
 * buttons.
 */
import { tx } from '@lumivane/core/i18n';
import { BellRing, FileText, ImageOff, NotebookPen, Sparkles, StickyNote } from 'lucide-react';
import { memo, useState } from 'react';
import { useAssetUrl } from '../../../frame/app/index.ts';
import { CopyButton } from '../../../text/markdown/index.ts';
import type { AutoSource } from '../../chat/index.ts';
import { Caret } from '../marks.tsx';
import { openChatFile, useOpeners } from '../open.ts';
import { joinRoot, shortPath } from '../paths.ts';
import { useChatPlace } from '../place.ts';
import type { MessageSlotProps } from '../slots.ts';
import { RewindButton } from '../turns/Rewind.tsx';
import { autoLabel } from '../turns/transcript.ts';
import { WidgetJumpButton } from './extras.tsx';
import { MessageSlots } from './MessageSlots.tsx';
import './message.css';

const FOLDED_LINES = 12;
const FOLDED_CHARACTERS = 500;

/**
 * A component for each picture, because `useAssetUrl` is a hook and hooks cannot be called in a
 * loop over a list whose length may change.
 */
function Picture({ path }: { path: string }) {
  const url = useAssetUrl(useChatPlace().collection, path);
  return (
    <span className="user-picture">
      {url ? <img className="content-image" src={url} alt={tx('图片')} /> : <ImageOff size={16} aria-hidden />}
    </span>
  );
}

function Bubble({ text }: { text: string }) {
  const [open, setOpen] = useState(false);
  // Cuts by characters first and then by lines, so the beginning keeps within both limits. The
  // second argument of `split` drops the lines beyond the twelfth.
  const beginning = text.slice(0, FOLDED_CHARACTERS).split('\n', FOLDED_LINES).join('\n');
  // A rest of up to 80 characters is not worth a button and is shown at once. Twenty lines of 10
  // characters make 219 with their breaks, and the first twelve make 131, so 88 are left and the
  // text folds. A single line of 560 leaves 60 and stays whole.
  const long = text.length - beginning.length > 80;
  return (
    <div className="user-bubble">
      <p>{long && !open ? `${beginning.trimEnd()}…` : text}</p>
      {long && (
        <button type="button" className="chat-link" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? tx('收起') : tx('显示全部')}
        </button>
      )}
    </div>
  );
}

/** A message that the application sent, set apart from what the user wrote. */
function Automatic({ source, text, sent = text }: { source: AutoSource; text: string; sent?: string }) {
  // Closed, the chip shows the first 200 characters of `text`; open, it shows all of `sent`, which
  // is `text` again where nothing else was given.
  const [open, setOpen] = useState(false);
  return (
    <div className="chip automatic-message">
      <button type="button" className="chip-head" aria-expanded={open} onClick={() => setOpen(!open)}>
        <BellRing size={14} aria-hidden />
        <span className="chip-label">{autoLabel(source)}</span>
        <span className="chip-detail">{text.slice(0, 200)}</span>
        <Caret />
      </button>
      {open && <div className="chip-nested thinking-text">{sent}</div>}
    </div>
  );
}

/**
 * `memo` compares props by identity, so a changed message has to arrive as a new object; a change
 * made inside the old one would not by itself redraw the row.
 */
export const UserMessage = memo(function UserMessage(props: MessageSlotProps) {
  const { sessionKey, message } = props;
  const { text, sent, auto, images = [], files = [], notes = [], card, skill, via } = message;
  // Has to stay above the return for automatic messages, so that the hooks run in the same order
  // on every draw.
  const { root } = useChatPlace();
  // Leaves early, so an automatic message gets no attachments, slots, rewind button or copy
  // button.
  if (auto) return <Automatic source={auto} text={text} sent={sent} />;
  return (
    <article className="user-message">
      <div className="user-attachments">
        {images.map((path) => (
          <Picture key={path} path={path} />
        ))}
        {files.map((path) => (
          <button
            key={path}
            type="button"
            className="chat-pill"
            title={path}
            disabled={!root}
            onClick={() => openChatFile(sessionKey, joinRoot(root, path))}
          >
            <FileText size={14} aria-hidden />
            <span>{shortPath(path)}</span>
          </button>
        ))}
        {notes.map(({ ref, title }) => (
          <button
            key={ref}
            type="button"
            className="chat-pill"
            onClick={() => useOpeners.getState().note?.(sessionKey, { ref })}
          >
            <NotebookPen size={14} aria-hidden />
            <span>{title}</span>
          </button>
        ))}
        {card && (
          <span className="chat-pill">
            <StickyNote size={14} aria-hidden />
            <span>{card}</span>
          </span>
        )}
        {via && <WidgetJumpButton widgetId={via.widget} />}
        {skill && (
          <span className="chat-pill">
            <Sparkles size={14} aria-hidden />
            <span>{skill}</span>
          </span>
        )}
      </div>
      {text && <Bubble text={text} />}
      <MessageSlots place="extras" {...props} />
      <footer className="message-foot">
        <MessageSlots place="buttons" {...props} />
        <RewindButton {...props} />
        {text && <CopyButton text={text} />}
      </footer>
    </article>
  );
});

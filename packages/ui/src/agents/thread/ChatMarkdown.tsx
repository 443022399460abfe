import { decodeWholeAddress, isLocalPath } from '@lumivane/core/text';
import { type KeyboardEvent, type MouseEvent, memo, useEffect, useEffectEvent, useState } from 'react';
import { reduceMotion } from '../../kit/appearance/index.ts';
import { MarkdownView } from '../../text/markdown/index.ts';
import { VIBE } from '../chat/index.ts';
import { smoothStream } from './chat-text.ts';
import { createImageLoader } from './media/chat-images.ts';
import { enhanceChatMarkdown } from './media/enhance-markdown.ts';
import { createFadeIn } from './media/fresh-text.ts';
import { openChatFile } from './open.ts';
import { joinRoot } from './paths.ts';
import { useChatPlace } from './place.ts';
import './message/message.css';

const STEP_MS = 33;
/** Each step shows this share of what has arrived and is not shown yet. */
const SHARE_PER_STEP = 0.35;
/** So much of a text's beginning shows at once; more than that was there before the view came. */
const LONGEST_FIRST_PIECE = 400;

/** The growing text, let out a few characters at a time. */
function usePacedText(text: string, paced: boolean): string {
  const [length, setLength] = useState(text.length > LONGEST_FIRST_PIECE ? text.length : Math.min(text.length, 8));
  const behind = paced && length < text.length;
  const step = useEffectEvent(() =>
    setLength((shown) => (shown < text.length ? shown + Math.ceil((text.length - shown) * SHARE_PER_STEP) : shown)),
  );
  useEffect(() => {
    if (!behind) return;
    const timer = setInterval(step, STEP_MS);
    return () => clearInterval(timer);
  }, [behind]);
  if (!behind) return text;
  return text.slice(0, /[\uD800-\uDBFF]/.test(text[length - 1] ?? '') ? length + 1 : length);
}

const WIDE_SCRIPTS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u;

/** The fonts of a Chinese interface draw apostrophes and dashes as wide as a Chinese character. */
function markLatinBlocks(blocks: Element[]): void {
  for (const block of blocks) block.classList.toggle('latin-text', !WIDE_SCRIPTS.test(block.textContent));
}

/** The file that a marked name, a picture's caption or a link to a local file stands for. */
function namedFile(target: Element): { path: string; line?: number } | undefined {
  const { path, line } = target.closest<HTMLElement>('.md-fcand.file, .md-orig.available')?.dataset ?? {};
  if (path !== undefined) return { path, line: Number(line) || undefined };
  const address = target.closest('a')?.getAttribute('href') ?? '';
  if (!isLocalPath(address)) return undefined;
  const named = decodeWholeAddress(address);
  return {
    path: named.replace(/(?:#.*|(?::\d+)+)$/, ''),
    line: Number(/(?::|#L)(\d+)(?::\d+)?$/.exec(named)?.[1]) || undefined,
  };
}

/** Markdown of a conversation, with its pictures, videos and the files that it names. */
export const ChatMarkdown = memo(function ChatMarkdown({ text, growing = false }: { text: string; growing?: boolean }) {
  const place = useChatPlace();
  const { sessionKey, collection, root, videos } = place;
  const smooth = smoothStream.use() && growing && !reduceMotion();
  const shown = usePacedText(text, smooth);
  const [images] = useState(createImageLoader);
  const [fadeIn] = useState(createFadeIn);
  useEffect(() => images.release, [images]);

  const open = (event: MouseEvent | KeyboardEvent) => {
    const named = namedFile(event.target as Element);
    if (named === undefined || ('key' in event && event.key !== 'Enter')) return;
    event.preventDefault();
    if (root) openChatFile(sessionKey, joinRoot(root, named.path), named.line);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it answers for the links inside it
    <div className="chat-markdown" onClick={open} onKeyDown={open}>
      <MarkdownView
        key={root}
        chat
        // An answer that was led astray could carry out in an address what the model has read.
        text={shown}
        growing={growing}
        set={collection === VIBE ? undefined : collection}
        onWrite={(written, whole) => {
          markLatinBlocks(written);
          images.load(written, place);
          enhanceChatMarkdown(written, root, videos);
          if (smooth) fadeIn(written, whole);
        }}
      />
    </div>
  );
});

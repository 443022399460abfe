/*
 * Draws a markdown text into a div whose content is written outside React. A finished text becomes
 * HTML in one go, or its escaped source if rendering throws. A growing text goes through
 * streamMarkdown, whose updates a block writer puts into the same div. Both ways report the
 * written elements to `onWrite` from a layout effect.
 */
import { type ReactElement, useEffectEvent, useLayoutEffect, useMemo, useRef } from 'react';
import { answerClicks, type MarkdownPlace } from './connect.ts';
import { htmlOrSource } from './html-or-source.ts';
import { mdToHtml } from './render.ts';
import { blockWriter, streamMarkdown } from './streaming/index.ts';
import { useMarkdownHtml } from './use-html.ts';

export interface MarkdownViewProps extends MarkdownPlace {
  text: string;
  className?: string;
  /** Renders as in a conversation. */
  chat?: boolean;
  /** The text is still being written: each update draws only what it changes, and marks left open are closed. */
  growing?: boolean;
  /** Hears of the elements that were just put into the page, before they are painted. */
  onWrite?: (written: Element[], root: Element) => void;
}

const classes = (className?: string): string => (className ? `${className} md` : 'md');

/** A markdown document for reading. */
export function MarkdownView(props: MarkdownViewProps): ReactElement {
  const grew = useRef(false);
  // Stays true once set, so the end of writing does not swap the component and draw everything
  // anew.
  grew.current ||= props.growing ?? false;
  // As the key, this mounts a fresh GrowingMarkdown when either value changes.
  const place = `${props.chat} ${props.set}`;
  return grew.current ? <GrowingMarkdown key={place} {...props} /> : <WholeMarkdown {...props} />;
}

function WholeMarkdown({ text, className, chat = false, onWrite, ...place }: MarkdownViewProps): ReactElement {
  const html = useMemo(() => htmlOrSource(text, (source) => mdToHtml(source, { chat })), [text, chat]);
  const reference = useMarkdownHtml(html, place);
  // An effect event sees the latest `onWrite` without making the effect run again for a new
  // callback.
  const written = useEffectEvent((root: Element) => onWrite?.([...root.children], root));
  useLayoutEffect(() => void (html && reference.current && written(reference.current)), [html, reference]);
  return <div ref={reference} className={classes(className)} />;
}

function GrowingMarkdown(props: MarkdownViewProps): ReactElement {
  const { text, className, set, webImages, chat = false, growing = false, onWrite } = props;
  const written = useEffectEvent((elements: Element[], root: Element) => onWrite?.(elements, root));
  const reference = useRef<HTMLDivElement>(null);
  const show = useRef<(text: string, done: boolean) => void>(null);
  // Must stand before the effect that calls `show.current`, since effects run in order and this
  // one fills it.
  useLayoutEffect(() => {
    const root = reference.current as HTMLDivElement;
    const update = streamMarkdown({ chat });
    const write = blockWriter(root, { set, webImages });
    show.current = (now, done) => written(write(update(now, done)), root);
    const stop = answerClicks(root, { set });
    return () => {
      stop();
      root.replaceChildren();
    };
  }, [chat, set, webImages]);
  // Hands over the whole text so far. A change of `growing` alone also runs it, which tells the
  // stream that the text is done.
  useLayoutEffect(() => show.current?.(text, !growing), [text, growing]);
  return <div ref={reference} className={classes(className)} />;
}

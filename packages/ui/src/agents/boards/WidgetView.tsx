import type { WidgetRecord } from '@lumivane/ai/widgets';
import { decodeText } from '@lumivane/core/text';
import { useEffect, useRef } from 'react';
import type { WidgetViewProps } from '../../library/boards/index.ts';
import { widgetPrompt } from '../chat/index.ts';
import { PageFrame, readProjectFile, resolveInRoot, serveProject, useAnswer, useChatPlace } from '../thread/index.ts';
import { Widget } from '../widgets/index.ts';
import { MOST_INLINE_BYTES } from './put-on-board.ts';

async function holds(root: string | undefined, path: string, html: string): Promise<boolean> {
  await serveProject(root);
  const file = await readProjectFile(path, MOST_INLINE_BYTES + 1);
  return file !== null && decodeText(await file.bytes()) === html;
}

/** Every save is a step of the board's history, and a page may report at each move of the pointer. */
const PAGE_REST_MS = 400;

function LiveWidget({ snap, onSave }: WidgetViewProps) {
  const { sessionKey } = useChatPlace();
  const unsaved = useRef<{ timer: ReturnType<typeof setTimeout>; save: () => void }>(undefined);
  const hasEnded = useRef(false);
  useEffect(() => {
    hasEnded.current = false;
    return () => {
      hasEnded.current = true;
      unsaved.current?.save();
    };
  }, []);
  const onReport = ({ state }: { state?: unknown }) => {
    if (state === undefined) return;
    const save = () => {
      clearTimeout(unsaved.current?.timer);
      unsaved.current = undefined;
      if (JSON.stringify(state) !== JSON.stringify(snap.state)) onSave({ ...snap, state });
    };
    clearTimeout(unsaved.current?.timer);
    // A page's last report comes after the end.
    if (snap.spec || hasEnded.current) save();
    else unsaved.current = { timer: setTimeout(save, PAGE_REST_MS), save };
  };
  return (
    <Widget
      bare
      record={snap as WidgetRecord}
      onReport={onReport}
      onPrompt={(text) => widgetPrompt(sessionKey, snap.id, text)}
    />
  );
}

/**
 * A web page of the project runs from there, with its scripts and pictures, for as long as its file holds the same
 * text. After that the board's own copy runs, like any widget.
 */
export function WidgetView(props: WidgetViewProps) {
  const { id, html, fallback = '' } = props.snap;
  const { root } = useChatPlace();
  const path = html && id.startsWith('h_') ? resolveInRoot(root, fallback) : undefined;
  const isCurrent = useAnswer(path ?? '', () => holds(root, path!, html!), html);
  if (path && !isCurrent) return null;
  if (!path || !isCurrent?.value) return <LiveWidget {...props} />;
  return (
    <div className="board-page">
      <PageFrame path={path} />
    </div>
  );
}

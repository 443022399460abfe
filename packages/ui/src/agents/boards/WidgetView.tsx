import { decodeText } from '@lumivane/core/text';
import type { WidgetViewProps } from '../../library/boards/index.ts';
import {
  NO_NETWORK,
  PageFrame,
  readProjectFile,
  resolveInRoot,
  serveProject,
  useAnswer,
  useChatPlace,
} from '../thread/index.ts';
import { MOST_INLINE_BYTES } from './put-on-board.ts';

async function holds(root: string | undefined, path: string, html: string): Promise<boolean> {
  await serveProject(root);
  const file = await readProjectFile(path, MOST_INLINE_BYTES + 1);
  return file !== null && decodeText(await file.bytes()) === html;
}

/**
 * A web page runs from the project, with its scripts and pictures, for as long as its file holds the same text.
 * After that the board's own copy shows, without scripts. Any other widget shows its fallback text.
 */
export function WidgetView({ snap: { html, fallback = '', title } }: WidgetViewProps) {
  const { root } = useChatPlace();
  const path = html && resolveInRoot(root, fallback);
  const isCurrent = useAnswer(path ?? '', () => holds(root, path!, html!), html);
  if (!html) return <p className="board-fallback">{fallback}</p>;
  if (path && !isCurrent) return null;
  return (
    <div className="board-page">
      {path && isCurrent?.value ? (
        <PageFrame path={path} />
      ) : (
        <iframe className="page-frame" title={title} sandbox="" srcDoc={NO_NETWORK + html} />
      )}
    </div>
  );
}

/*
 * Decides how a file is shown and draws it as text, markdown, a web page, media or a PDF.
 * FilePreview has the project served, asks for the file's size and time of change, and turns the
 * time into a revision. It passes this to the chosen preview, which uses it to load a changed file
 * again. Several of the previews fall back to NotShown when the file cannot be read.
 */
import { tx } from '@lumivane/core/i18n';
import { FileX } from 'lucide-react';
import { useMemo, useState } from 'react';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { sizeText } from '../../../frame/updates/index.ts';
import { lazy, PaneWaiting } from '../../../kit/controls/index.ts';
import { toPageAddress } from '../../../kit/platform/index.ts';
import type { PaneTab } from '../../pane-tabs/index.ts';
import {
  agentBridge,
  ChatMarkdown,
  ChatPlaceContext,
  isPhonePage,
  mediaKindOf,
  PageFrame,
  projectFileUrl,
  readProjectText,
  Spinner,
  serveProject,
  shortPath,
  useAnswer,
  useChatPlace,
} from '../../thread/index.ts';
import { PaneNotice } from '../rows.tsx';
import { openInSystem } from './ChatFilesList.tsx';
import { useProjectChanges } from './changes.ts';
import { extensionOf, FileIcon } from './FileIcon.tsx';

/**
 * The limit given to readProjectText; a larger file gets a note that only its beginning is shown.
 * It also stands in for a size that is not known.
 */
const MOST_TEXT = 2_000_000;
/**
 * Longer markdown is shown as plain source in the code view.
 */
const MOST_MARKDOWN = 200_000;

const CodeView = lazy(() => import('./CodeView.tsx'), PaneWaiting);
const PdfPreview = lazy(() => import('./PdfPreview.tsx'), PaneWaiting);

const isMarkdown = (path: string) => /\.(?:md|markdown)$/i.test(path);

/** Whether the file's text is something else than its preview. */
export const hasSource = (path: string): boolean => isMarkdown(path) || /\.(?:html?|svg)$/i.test(path);

interface FileProps {
  path: string;
  size: number;
  revision: number;
  /** Its target is the line to show. */
  request?: PaneTab['request'];
}

/**
 * Without a size, as from the web page preview, the size line is left out.
 */
function NotShown({ path, size, text }: { path: string; size?: number; text: string }) {
  return (
    <PaneNotice icon={<FileIcon path={path} size={32} />} text={text}>
      {size !== undefined && <small>{sizeText(size)}</small>}
      {!isPhonePage() && (
        <button type="button" className="btn s" onClick={() => openInSystem(path)}>
          {tx('用默认应用打开')}
        </button>
      )}
    </PaneNotice>
  );
}

/** Its pictures and links are looked up from its own folder. */
function MarkdownPreview({ path, text }: { path: string; text: string }) {
  const place = useChatPlace();
  // For /p/docs/a.md the root becomes /p/docs. The memo keeps the context value the same between
  // renders, so that its readers are not drawn again without need.
  const inFolder = useMemo(() => ({ ...place, root: path.slice(0, path.lastIndexOf('/')) }), [place, path]);
  return (
    <ChatPlaceContext value={inFolder}>
      <div className="file-document">
        <ChatMarkdown text={text} />
      </div>
    </ChatPlaceContext>
  );
}

function TextPreview({ path, size, revision, source, request }: FileProps & { source: boolean }) {
  const answer = useAnswer(path, () => readProjectText(path, size, MOST_TEXT), revision);
  if (!answer) return <PaneWaiting />;
  const { value: text, error } = answer;
  // A null text means a kind of file that has no text to show; otherwise a missing text is
  // explained by the error.
  if (typeof text !== 'string') {
    return (
      <NotShown path={path} size={size} text={text === null ? tx('这种文件不能在这里显示') : cleanErrorText(error)} />
    );
  }
  if (isMarkdown(path) && !source && text.length <= MOST_MARKDOWN) return <MarkdownPreview path={path} text={text} />;
  return (
    <>
      <CodeView text={text} language={extensionOf(path)} label={shortPath(path)} request={request} />
      {size > MOST_TEXT && <p className="file-cut">{tx('文件很大，这里只显示开头')}</p>}
    </>
  );
}

/**
 * The page has an origin of its own and no rights of the application's; it reads only its own folder. The network is
 * allowed to the page as it stands, not to what is written into it later.
 */
function FramePreview({ path, revision }: Omit<FileProps, 'size'>) {
  // Holds the version that was allowed, not a yes or no. After a click at 5 /p/a.html, revision 6
  // no longer matches, so the page is offline again without anything being reset.
  const [allowed, allow] = useState<string>();
  const version = `${revision} ${path}`;
  const isOnline = allowed === version;
  // The network state is part of the key, so the address made for the offline page is not taken
  // for the online one.
  const answer = useAnswer(`${isOnline} ${path}`, () => agentBridge()?.previewUrl?.(path, !isOnline), revision);
  if (!answer) return <PaneNotice icon={<Spinner />} />;
  if (!answer.value) return <NotShown path={path} text={tx('读不出这个文件')} />;
  return (
    <>
      <iframe
        key={`${isOnline} ${revision}`}
        className="file-frame"
        title={shortPath(path)}
        sandbox="allow-scripts allow-forms allow-modals"
        referrerPolicy="no-referrer"
        src={`${toPageAddress(answer.value)}?v=${revision}`}
      />
      {!isOnline && (
        <p className="file-cut">
          {tx('这个网页没有连网。连网后，它也能把所在文件夹里的文件发出去。')}{' '}
          <button type="button" className="btn s" onClick={() => allow(version)}>
            {tx('从网络加载')}
          </button>
        </p>
      )}
    </>
  );
}

function MediaPreview({ path, size, revision }: FileProps) {
  // Holds the revision that failed, so a newer one is tried afresh.
  const [failed, setFailed] = useState<number>();
  if (failed === revision) return <NotShown path={path} size={size} text={tx('读不出这个文件')} />;
  const kind = mediaKindOf(path);
  // Used for sound and video alone; pictures take the other branch below.
  const Player = kind === 'audio' ? 'audio' : 'video';
  const common = { src: projectFileUrl(path, revision), onError: () => setFailed(revision) };
  return (
    <div className="file-media">
      {kind === 'image' ? (
        <img className="content-image" alt={shortPath(path)} {...common} />
      ) : (
        <Player controls {...common} />
      )}
    </div>
  );
}

/** Shows the file anew when it was written, and whenever `revision` rises. With `source` as text, whatever it is. */
export function FilePreview({ path, source, revision, request }: Omit<FileProps, 'size'> & { source: boolean }) {
  const changes = useProjectChanges(({ count }) => count);
  const { root } = useChatPlace();
  const info = useAnswer(path, () => serveProject(root).then(() => agentBridge()?.fileInfo(path)), changes);
  // Stands after the hooks, which have to run in the same order at every render.
  if (!projectFileUrl(path)) return <PaneNotice text={tx('这里还不能预览文件')} />;
  if (!info) return <PaneWaiting />;
  // Null says that the file is gone. Undefined, as when there is no bridge to ask, goes on with
  // the defaults below.
  if (info.value === null)
    return <PaneNotice icon={<FileX size={28} strokeWidth={1.4} aria-hidden />} text={tx('文件不在了')} />;
  const { size = MOST_TEXT, mtime = 0 } = info.value ?? {};
  // The sum moves when the file is written or the caller's number rises: a time of 1700.4 and a
  // revision of 2 give 1702.
  const file = { path, size, revision: Math.round(mtime) + revision, request };
  // With source there is no kind, so a web page or an SVG goes on to the text preview.
  const kind = source ? undefined : mediaKindOf(path);
  // Previews' own addresses lead to this computer alone.
  if (kind === 'html' && isPhonePage()) return <PageFrame key={file.revision} path={path} />;
  if (kind === 'html') return <FramePreview {...file} />;
  if (kind) return <MediaPreview {...file} />;
  // Any other extension, known or not, is tried as text.
  if (extensionOf(path) !== 'pdf') return <TextPreview {...file} source={source} />;
  const unreadable = <NotShown path={path} size={size} text={tx('读不出这个文件')} />;
  // The address cannot be missing for want of a usable path, as that was ruled out above.
  return <PdfPreview url={projectFileUrl(path, file.revision)!} size={size} fallback={unreadable} />;
}

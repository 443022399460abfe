/*
 * Shows one project file in a dialog, as a picture, a player, a framed page or source text.
 * FileDialog first asks the bridge about the file and shows a spinner until the answer comes.
 * Content then chooses the view from the path, and Source loads the text by itself. The choice
 * between page and source is kept in the dialog, because the switch sits below the content that
 * depends on it.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useRef, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { Modal, Segments } from '../../../kit/controls/index.ts';
import { colourCode } from '../../../kit/typeset/index.ts';
import { CopyButton } from '../../../text/markdown/index.ts';
import { sessionOf } from '../../chat/index.ts';
import { Spinner } from '../marks.tsx';
import { mediaKindOf, pathInProject, shortPath } from '../paths.ts';
import { agentBridge, isPhonePage } from '../place.ts';
import { useAnswer } from '../use-answer.ts';
import './media.css';
import { PageFrame } from './PagePreview.tsx';
import { projectFileUrl, readProjectText } from './project-files.ts';

/**
 * Passed along when text is read, and also decides whether the copy button or the note about a
 * large file appears.
 */
const MOST_BYTES = 200_000;

function Source({ path, size }: { path: string; size: number }) {
  const answer = useAnswer(path, () => readProjectText(path, size, MOST_BYTES));
  const code = useRef<HTMLElement>(null);
  const text = answer?.value;
  // Takes what follows the last dot, so main.TS gives ts; a name without a dot is used whole.
  const language = shortPath(path).split('.').at(-1)!.toLowerCase();
  useEffect(() => {
    if (!code.current || !text) return;
    // The code element has no React children, so React does not overwrite what is put in here.
    // Plain text goes in before colouring, which leaves the source readable if colouring fails.
    code.current.textContent = text;
    colourCode(code.current, language).catch(() => {});
  }, [language, text]);
  if (!answer) return null;
  // By now the answer has arrived. A null text marks a file that cannot be shown as text, and
  // anything else that is not a string is treated as an error.
  if (typeof text !== 'string') {
    return <div className="empty">{text === null ? tx('这种文件不能在这里显示') : cleanErrorText(answer.error)}</div>;
  }
  // A final line break does not open another line: two lines that both end in a break get the
  // numbers 1 and 2.
  const numbers = Array.from(text.replace(/\n$/, '').split('\n'), (_, line) => line + 1).join('\n');
  // Copying is offered only up to the size limit, because a larger file would give just its
  // beginning.
  return (
    <>
      {size <= MOST_BYTES && <CopyButton text={text} />}
      <div className="file-source">
        <pre aria-hidden>{numbers}</pre>
        <pre data-lang={language}>
          <code ref={code} />
        </pre>
      </div>
      {size > MOST_BYTES && <p className="chat-note">{tx('文件很大，这里只显示开头')}</p>}
    </>
  );
}

function Content({ path, size, mtime, source }: { path: string; size: number; mtime: number; source: boolean }) {
  const url = projectFileUrl(path, mtime);
  // Asking for the source leaves the kind undefined, so even an HTML page falls through to the
  // default case.
  switch (source ? undefined : mediaKindOf(path)) {
    case 'image':
      return <img className="content-image" src={url} alt={shortPath(path)} />;
    case 'video':
    case 'audio':
      // biome-ignore lint/a11y/useMediaCaption: a project's file comes without captions
      return <video src={url} controls />;
    case 'html':
      return <PageFrame path={path} />;
    default:
      return <Source path={path} size={size} />;
  }
}

/** A project's file, for reading. */
export function FileDialog({ sessionKey, path, onClose }: { sessionKey: string; path: string; onClose: () => void }) {
  // No answer yet means waiting. An answer without a value, which includes having no bridge, is
  // shown as a file that is gone or outside the project.
  const info = useAnswer(path, () => agentBridge()?.fileInfo(path));
  // Only HTML files offer the switch, so every other kind stays on page and is shown according to
  // its kind.
  const [view, setView] = useState<'page' | 'source'>('page');
  const reveal = () =>
    agentBridge()
      ?.showFile(path)
      .catch((error) => useAppStore.getState().showToast(cleanErrorText(error)));
  const title = <span title={path}>{pathInProject(sessionOf(sessionKey).project, path)}</span>;
  return (
    <Modal title={title} width={920} closeButton onClose={onClose}>
      <div className="file-content">
        {info?.value ? (
          <Content path={path} {...info.value} source={view === 'source'} />
        ) : (
          <div className="empty">{info ? tx('文件不在了，或者不在项目里') : <Spinner />}</div>
        )}
      </div>
      {info?.value && (
        <div className="modal-actions file-actions">
          {mediaKindOf(path) === 'html' && (
            <Segments
              label={tx('预览')}
              value={view}
              options={[
                { value: 'page', label: tx('预览') },
                { value: 'source', label: tx('查看源码') },
              ]}
              onChange={setView}
            />
          )}
          {!isPhonePage() && (
            <button type="button" className="btn s" onClick={reveal}>
              {tx('打开所在文件夹')}
            </button>
          )}
        </div>
      )}
    </Modal>
  );
}

/*
 * Shows VS Code inside a pane tab, with a header, an optional folder list and one screen that
 * depends on the server's state. The tab's `arg` holds the folder. Choosing another one rewrites
 * that `arg`, which gives `useEditor` a new folder and so starts the editor again. The resulting
 * address reaches the frame helper, which keeps the page alive while the tab is hidden.
 */
import '../coding.css';
import { tx } from '@lumivane/core/i18n';
import { folderName } from '@lumivane/core/projects';
import { Code, ExternalLink, LoaderCircle, PanelLeft, RotateCw, TriangleAlert } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import { IconButton } from '../../../kit/controls/index.ts';
import { attempt } from '../../composer/index.ts';
import { type PaneTabProps, updatePaneTab } from '../../pane-tabs/index.ts';
import { CodingSidebar } from './CodingSidebar.tsx';
import { showFrame } from './frames.ts';
import { type Coding, useEditor } from './use-editor.ts';

const DOWNLOAD_PAGE = 'https://code.visualstudio.com/download';

interface ScreenProps {
  coding: Coding;
  /**
   * The whole result of the hook, so that the screens share one status and one stage instead of
   * each asking for their own.
   */
  editor: ReturnType<typeof useEditor>;
}

/** What stands before the first start: the way to get the editor, or its terms. */
function Introduction({ coding, editor: { status, accept } }: ScreenProps) {
  return (
    <div className="empty">
      <Code size={32} strokeWidth={1.4} aria-hidden />
      <strong>{tx('在 lumivane 里使用 VS Code')}</strong>
      <p>{tx('Coding 模式直接使用本机安装的 VS Code，扩展、设置和快捷键都和桌面版一致。')}</p>
      {status?.cli ? (
        <>
          <p>
            {tx('Coding 模式会在本机运行你安装的 VS Code 的网页版服务（')}
            <code>code serve-web</code>
            {tx(
              '），只监听本机地址，并用一次性口令连接。首次启动时，VS Code 会从微软下载与你桌面版同一版本的服务端组件（解压后约 600 MB，存在 VS Code 自己的缓存目录里），这需要同意 VS Code 服务端的许可条款。',
            )}
          </p>
          <div className="empty-actions">
            <button type="button" className="btn s" onClick={() => void attempt(coding.openLicense)}>
              {tx('查看许可条款')}
            </button>
            <button type="button" className="btn p" onClick={accept}>
              {tx('同意并启动')}
            </button>
          </div>
        </>
      ) : (
        <>
          <p>{tx('没有找到 VS Code')}</p>
          <button type="button" className="btn p" onClick={() => window.open(DOWNLOAD_PAGE)}>
            {tx('下载 VS Code')}
          </button>
        </>
      )}
    </div>
  );
}

function Frame({ tab, address }: { tab: string; address: string }) {
  const box = useRef<HTMLDivElement>(null);
  // The function that `showFrame` returns serves as the cleanup. It has to be a layout effect:
  // React runs that cleanup while the box is still in the document, so the frame can be moved out
  // with its page. A plain effect would clean up too late.
  useLayoutEffect(() => showFrame(box.current!, tab, address), [tab, address]);
  return <div ref={box} className="coding-frame" />;
}

function Screen({ coding, editor, tab }: ScreenProps & { tab: string }) {
  const { status, stage, usable, start } = editor;
  // Until the first status arrives nobody knows whether VS Code is installed, so nothing shows
  // rather than a wrong introduction.
  if (!status) return null;
  // This comes before any look at the stage, because without an editor or accepted terms no stage
  // has a meaning yet.
  if (!usable) return <Introduction coding={coding} editor={editor} />;
  if (stage.is === 'shown') return <Frame tab={tab} address={stage.address} />;
  // Both ends offer the same button, but it restarts the server just after a failed start. After
  // an exit there is no server left to stop, so a plain start will do.
  const stopped = stage.is === 'failed' || stage.is === 'exited';
  return (
    <div className="empty" role="status">
      {stopped ? <TriangleAlert size={28} aria-hidden /> : <LoaderCircle size={28} className="spin" aria-hidden />}
      <strong>
        {stage.is === 'exited' ? tx('VS Code 已停止') : stopped ? tx('VS Code 没能启动') : tx('正在启动 VS Code…')}
      </strong>
      {stage.is === 'failed' && <p>{stage.error}</p>}
      {status.log.length > 0 && <pre className="coding-log">{status.log.join('\n')}</pre>}
      {stopped && (
        <button type="button" className="btn p" onClick={() => void start(stage.is === 'failed')}>
          {tx('重启 VS Code 服务')}
        </button>
      )}
    </div>
  );
}

function Editor({ coding, tab, chatKey }: PaneTabProps & { coding: Coding }) {
  // An empty `arg` means that no folder was chosen. The header and the desktop call get undefined
  // for it, the hook null.
  const folder = tab.arg || undefined;
  const editor = useEditor(coding, folder ?? null);
  const { status, stage, usable, start, refresh } = editor;
  // This is the starting value alone: a tab without a folder opens with the list, and choosing a
  // folder later doesn't close it.
  const [withSidebar, setWithSidebar] = useState(!folder);
  // Restarting needs accepted terms, while opening the desktop program just needs it to be
  // installed. The list marks a folder as current once the editor shows it, not while it starts.
  return (
    <div className="coding">
      <header>
        <IconButton label={tx('文件夹')} pressed={withSidebar} onClick={() => setWithSidebar(!withSidebar)}>
          <PanelLeft size={15} aria-hidden />
        </IconButton>
        <span className="coding-folder" title={folder}>
          {folder && folderName(folder)}
        </span>
        <IconButton label={tx('重启 VS Code 服务')} disabled={!usable} onClick={() => void start(true)}>
          <RotateCw size={14} aria-hidden />
        </IconButton>
        <IconButton
          label={tx('在桌面版 VS Code 中打开')}
          disabled={!status?.cli}
          onClick={() => void attempt(() => coding.openDesktop(folder))}
        >
          <ExternalLink size={14} aria-hidden />
        </IconButton>
      </header>
      <div className="coding-body">
        {withSidebar && (
          <CodingSidebar
            {...{ coding, usable, refresh }}
            recent={status?.recent ?? []}
            shown={stage.is === 'shown' ? folder : undefined}
            open={(arg) => updatePaneTab(chatKey, tab.id, { arg })}
          />
        )}
        <Screen coding={coding} editor={editor} tab={tab.id} />
      </div>
    </div>
  );
}

export default function CodingView(props: PaneTabProps) {
  // The check sits outside `Editor` so that the hooks in there can rely on having `coding`.
  const coding = useAppStore((app) => app.platform?.coding);
  return coding ? <Editor {...props} coding={coding} /> : <p className="empty">{tx('Coding 模式只在桌面版可用')}</p>;
}

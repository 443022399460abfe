/*
 * Puts a toolbar above one file and switches between its preview, its source and the
 * conversation's changes to it. The chosen view is stored in the tab through updatePaneTab and
 * checked at each render against the views the file offers. It decides whether FilePreview or
 * TurnFileDiff is mounted below, and each gets a revision of its own.
 */
import { tx } from '@lumivane/core/i18n';
import { Copy, Ellipsis, ExternalLink, FolderOpen, FolderTree, RotateCw } from 'lucide-react';
import { useState } from 'react';
import { type Choice, copyText, IconButton, MenuButton, type MenuItem, Segments } from '../../../kit/controls/index.ts';
import { attempt } from '../../composer/index.ts';
import { openPaneTab, type PaneTabProps, updatePaneTab } from '../../pane-tabs/index.ts';
import {
  agentBridge,
  isPhonePage,
  mediaKindOf,
  normalizePath,
  pathInProject,
  shortPath,
  usePanelModel,
} from '../../thread/index.ts';
import { openInSystem } from './ChatFilesList.tsx';
import { useFolderRevision, useProjectChanges } from './changes.ts';
import { FilePreview, hasSource } from './FilePreview.tsx';
import { TurnFileDiff } from './TurnTab.tsx';

type View = 'preview' | 'source' | 'diff';

function menuItems(path: string): MenuItem[] {
  const copy = {
    id: 'copy',
    label: tx('复制路径'),
    icon: <Copy size={15} aria-hidden />,
    run: () => void copyText(path),
  };
  // On a phone page copying is the one action left; the other two open something on the computer.
  if (isPhonePage()) return [copy];
  return [
    {
      id: 'open',
      label: tx('用默认应用打开'),
      icon: <ExternalLink size={15} aria-hidden />,
      run: () => openInSystem(path),
    },
    {
      id: 'reveal',
      label: tx('打开所在文件夹'),
      icon: <FolderOpen size={15} aria-hidden />,
      run: () => void attempt(() => agentBridge()?.showFile(path)),
    },
    copy,
  ];
}

/** A file as it is now, or all that the conversation has changed in it. */
export function FileView({ tab, chatKey, path, root }: PaneTabProps & { path: string; root?: string }) {
  const { changes } = usePanelModel(chatKey);
  // Only the listed paths are normalized here, so the given path must already be in that form to
  // match. The first turn is enough, as the diff runs from its start until now and so takes in the
  // later ones.
  const firstTurn = changes.find((file) => normalizePath(file.path) === path)?.turns[0];
  const count = useProjectChanges((state) => state.count);
  // Changes in a web page's folder count as changes to the page. With a folder revision of 3 and
  // two manual reloads, its preview gets 5; other files get 0 and depend on their own time of
  // change.
  const folderRevision = useFolderRevision(path);
  const [reloads, setReloads] = useState(0);
  const isPage = mediaKindOf(path) === 'html';

  // The preview is always offered, which gives the fallback below something to land on.
  const options: Choice<View>[] = [{ value: 'preview', label: hasSource(path) ? tx('预览') : tx('内容') }];
  if (hasSource(path)) options.push({ value: 'source', label: tx('源码') });
  if (firstTurn) options.push({ value: 'diff', label: tx('改动') });
  // The tab may remember a view that is not on offer, such as diff for a file without a recorded
  // change; it then shows the preview.
  const view = options.find(({ value }) => value === tab.view)?.value ?? 'preview';
  // Split in two for the toolbar: where the short form of src/ui/a.ts is a.ts, the first part is
  // src/ui/ and the bold part a.ts.
  const relative = pathInProject(root, path);
  return (
    <>
      <div className="pane-toolbar">
        <IconButton label={tx('项目文件')} onClick={() => openPaneTab({ kind: 'file', chatKey })}>
          <FolderTree size={15} aria-hidden />
        </IconButton>
        <span className="pane-toolbar-text file-path" title={path}>
          <span>{relative.slice(0, -shortPath(relative).length)}</span>
          <b>{shortPath(relative)}</b>
        </span>
        {isPage && view === 'preview' && (
          <IconButton label={tx('重新加载')} onClick={() => setReloads(reloads + 1)}>
            <RotateCw size={14} aria-hidden />
          </IconButton>
        )}
        {options.length > 1 && (
          <Segments
            label={tx('预览')}
            value={view}
            options={options}
            onChange={(next) => updatePaneTab(chatKey, tab.id, { view: next })}
          />
        )}
        <MenuButton label={tx('更多')} items={() => menuItems(path)}>
          <Ellipsis size={16} aria-hidden />
        </MenuButton>
      </div>
      {view === 'diff' ? (
        <div className="file-diff">
          <TurnFileDiff sessionKey={chatKey} turn={firstTurn!} path={path} revision={count} />
        </div>
      ) : (
        <FilePreview
          path={path}
          source={view === 'source'}
          revision={isPage ? folderRevision + reloads : 0}
          request={tab.request}
        />
      )}
    </>
  );
}

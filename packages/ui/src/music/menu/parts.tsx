/*
 * Fills the project menu with two groups: the file commands with recent songs, and the dialogs for
 * the open song. Both are handed over as functions that build their items when called, so
 * read-only state and capabilities are those of that moment. `opens` decides for each dialog
 * whether its item appears, opens it or explains what is missing.
 */
import type { MusicProjectEntry } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { FileMusic } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import type { MenuItem } from '../../kit/controls/index.ts';
import { dialogs, projectMenu } from '../places/index.ts';
import {
  type Capability,
  closeMusicProject,
  createMusicProject,
  isMusicReadOnly,
  missingCapability,
  openMusicProject,
  pickMusicProject,
} from '../session/index.ts';
import { openMusicDialog } from '../state/index.ts';

const RECENT = 5;

/** The songs that were open before this one. */
function RecentItems({ current, close }: { current: string; close: () => void }) {
  const [entries, setEntries] = useState<MusicProjectEntry[]>([]);
  // Loads the list again when another song becomes current. Until it arrives, or if it fails,
  // nothing is drawn, not even the heading.
  useEffect(() => {
    // Set by the cleanup, so a late answer for an earlier song or a closed menu is ignored.
    let gone = false;
    // Filters before it cuts: with the open song among six usable entries, the other five still
    // show.
    const take = (list: MusicProjectEntry[]) =>
      gone || setEntries(list.filter(({ path, missing }) => path !== current && !missing).slice(0, RECENT));
    useAppStore
      .getState()
      .platform?.music?.projects.list()
      .then(take, () => {});
    return () => {
      gone = true;
    };
  }, [current]);
  if (entries.length === 0) return null;
  return (
    <>
      <div className="menu-heading">{tx('最近')}</div>
      {entries.map((entry) => (
        <button
          key={entry.path}
          type="button"
          role="menuitem"
          className="menu-item"
          title={entry.external ? entry.path : undefined}
          onClick={() => {
            // The menu closes first and doesn't wait for the song to open.
            close();
            void openMusicProject(entry);
          }}
        >
          <span className="menu-icon">
            <FileMusic size={15} aria-hidden />
          </span>
          <span className="menu-label">{entry.title}</span>
        </button>
      ))}
    </>
  );
}

/** Opens a dialog, or says why the engine can't do it. Nothing while no feature brings the dialog. */
function opens(kind: string, label: string, needs?: Capability): MenuItem[] {
  // Null means that the engine can do it or that nothing special is needed; otherwise this is the
  // text to show.
  const missing = needs ? missingCapability(needs) : null;
  // The item is left out only when no capability is missing and no dialog of this kind is
  // registered. With one missing it stays, so that a click can say why.
  if (missing === null && !dialogs.all().some(({ id }) => id === kind)) return [];
  const run = () => (missing === null ? openMusicDialog({ kind }) : useAppStore.getState().showToast(missing));
  // Without `needs` the id ends in a dash: "deliver" becomes "deliver-".
  return [{ id: `${kind}-${needs ?? ''}`, label, run }];
}

function fileItems({ path }: ProjectClient): MenuItem[] {
  // Read-only blocks creating and opening from these two items, while closing stays possible.
  const disabled = isMusicReadOnly();
  return [
    { id: 'new', label: tx('新建工程'), disabled, run: () => void createMusicProject(tx('未命名工程')) },
    { id: 'open', label: tx('打开工程…'), disabled, run: () => void pickMusicProject() },
    { id: 'close', label: tx('关闭工程'), run: () => void closeMusicProject() },
    { render: (close) => <RecentItems current={path} close={close} /> },
  ];
}

const songItems = (): MenuItem[] => [
  { separator: true },
  ...opens('deliver', tx('交付…')),
  ...opens('history', tx('历史')),
  ...opens('blueprint', tx('歌曲骨架…'), 'blueprint'),
  { separator: true },
  ...opens('probe', tx('测量响度…'), 'probe'),
  ...opens('analyze', tx('分析音频…'), 'analyze'),
  ...opens('audioTool', tx('音频工具…'), 'audioTool'),
  ...opens('separate', tx('源分离…'), 'separation'),
  ...opens('fx', tx('过渡音效…'), 'transitions'),
  ...opens('motif', tx('动机…')),
];

projectMenu.add({ id: 'files', items: fileItems });
projectMenu.add({ id: 'song', order: 10, items: songItems });

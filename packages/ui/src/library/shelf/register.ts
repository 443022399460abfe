/*
 * Ties the shelf into the app frame when it is imported: its views, the early read of the lib
 * file, a start step and its settings sections. The frame decides from each `when` what to show.
 * After the start, a changed lib file is read again through the same loaders.
 */
import './shelf.css';
import { LIB_FILE } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  onFilesChanged,
  readWithOutline,
  registerSettingsSection,
  registerStartStep,
  registerView,
  useAppStore,
} from '../../frame/app/index.ts';
import { lazy } from '../../kit/controls/index.ts';
import { ShelfDialogs } from './dialogs/ShelfDialogs.tsx';
import { FileDrop } from './file-drop/FileDrop.tsx';
import { ShelfScreen } from './grid/ShelfScreen.tsx';
import { held } from './lib-file/held.ts';
import { loadLibFile, loadLibFileEarly } from './lib-file/load.ts';
import { MoveAskedSource } from './orphans/MoveAskedSource.tsx';
import { rememberOpened } from './remember-opened.ts';
import { ShelfItemMenu } from './tree/ShelfItemMenu.tsx';
import { ShelfSidebar } from './tree/ShelfSidebar.tsx';

registerView('main', {
  id: 'shelf',
  label: () => tx('集合库'),
  component: ShelfScreen,
  when: ({ mode, screen, vault }) => mode === 'reading' && screen === 'library' && vault !== null,
});
registerView('sidebar', {
  id: 'shelf',
  label: () => tx('集合库'),
  component: ShelfSidebar,
  // Unlike the main view, the sidebar waits for a first set.
  when: ({ mode, screen, vault }) => mode === 'reading' && screen === 'library' && (vault?.sets.size ?? 0) > 0,
});
registerView('layer', { id: 'shelf-menu', label: () => tx('集合库'), component: ShelfItemMenu });
registerView('layer', { id: 'shelf-dialogs', label: () => tx('集合库'), component: ShelfDialogs });
// Needs no `when`, because the component gives null until a move is asked for.
registerView('layer', { id: 'move-source', label: () => tx('移到别的集合…'), component: MoveAskedSource });
registerView('layer', { id: 'file-drop', label: () => tx('导入原文'), component: FileDrop });
// The early form does not wait for the migration of groups, which itself waits for the cards.
readWithOutline(loadLibFileEarly);
registerStartStep('start', () => {
  const ends = [
    rememberOpened(),
    onFilesChanged(
      (path) => path === LIB_FILE,
      () => {
        // Taken at the time of the change, as another library may be open by then.
        const { vault } = useAppStore.getState();
        if (vault) void loadLibFile(vault);
        else if (held.vault) void loadLibFileEarly(held.vault);
      },
    ),
  ];
  // Ends both subscriptions, so a repeated start would not note each opening twice.
  return () => {
    for (const end of ends) end();
  };
});
// The section is a named export, so the loader hands it over as `default`; its code comes by a
// dynamic import.
registerSettingsSection({
  page: 'library',
  id: 'LibraryPlaceSection',
  order: 0,
  component: lazy(async () => ({ default: (await import('./settings/LibraryPlaceSection.tsx')).LibraryPlaceSection })),
  when: ({ platform }) => platform?.shell === 'desktop',
});
registerSettingsSection({
  page: 'library',
  id: 'TrashSection',
  order: 10,
  component: lazy(async () => ({ default: (await import('./settings/TrashSection.tsx')).TrashSection })),
});
registerSettingsSection({
  page: 'help',
  id: 'SampleSection',
  order: -1,
  component: lazy(async () => ({ default: (await import('./settings/SampleSection.tsx')).SampleSection })),
  // The sample is made as a set in the open library, so there must be one.
  when: ({ vault }) => vault !== null,
});

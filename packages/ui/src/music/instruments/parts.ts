/*
 * Plugs the instrument library into the window by adding its panel, keys, mark, dialogs, export
 * notice and menu entry to shared registries. The work is done by importing the module, which
 * exports nothing.
 */
import { tx } from '@lumivane/core/i18n';
import { deliveryNotes, headParts, keyOwners, overlays, projectMenu, sidePanels } from '../places/index.ts';
import { ExportNotice, openLicenses } from './ExportNotice.tsx';
import { libraryKeyDown } from './keys.ts';
import { LibraryDialogs } from './LibraryDialogs.tsx';
import { LibraryPanel } from './LibraryPanel.tsx';
import { MissingMark } from './MissingMark.tsx';

sidePanels.add({ id: 'library', component: LibraryPanel });
keyOwners.add({ id: 'library', area: 'library', take: libraryKeyDown });
headParts.add({ id: 'missing', order: -4, component: MissingMark });
overlays.add({ id: 'library', component: LibraryDialogs });
deliveryNotes.add({ id: 'licenses', component: ExportNotice });
projectMenu.add({
  id: 'licenses',
  order: 80,
  // The label is translated when `items` runs, not when the module loads.
  items: () => [{ id: 'licenses', label: tx('许可与署名…'), run: openLicenses }],
});

import { tx } from '@lumivane/core/i18n';
import { headParts, keyOwners, overlays, projectMenu, sidePanels } from '../places/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import { libraryKeyDown } from './keys.ts';
import { LibraryDialogs } from './LibraryDialogs.tsx';
import { LibraryPanel } from './LibraryPanel.tsx';
import { refreshProjectLibrary } from './library.ts';
import { MissingMark } from './MissingMark.tsx';

function openLicenses(): void {
  void refreshProjectLibrary();
  useInstrumentBrowser.setState({ licenseOpen: true });
}

sidePanels.add({ id: 'library', component: LibraryPanel });
keyOwners.add({ id: 'library', area: 'library', take: libraryKeyDown });
headParts.add({ id: 'missing', order: -4, component: MissingMark });
overlays.add({ id: 'library', component: LibraryDialogs });
projectMenu.add({
  id: 'licenses',
  order: 80,
  items: () => [{ id: 'licenses', label: tx('许可与署名…'), run: openLicenses }],
});

import { tx } from '@lumivane/core/i18n';
import { TriangleAlert } from 'lucide-react';
import { useEffect } from 'react';
import { useInstrumentBrowser } from './browser.ts';
import { refreshProjectLibrary } from './library.ts';

export function openLicenses(): void {
  void refreshProjectLibrary();
  useInstrumentBrowser.setState({ licenseOpen: true });
}

/** Says of a song that is to leave whose sounds limit what may be done with it. */
export function ExportNotice() {
  const notice = useInstrumentBrowser(({ audit }) => audit?.exportNotice);
  useEffect(() => void refreshProjectLibrary(), []);
  if (!notice) return null;
  return (
    <p className="mu-lib-notice">
      <TriangleAlert size={14} aria-hidden />
      <span>{notice}</span>
      <button type="button" className="btn s" onClick={openLicenses}>
        {tx('许可与署名…')}
      </button>
    </p>
  );
}

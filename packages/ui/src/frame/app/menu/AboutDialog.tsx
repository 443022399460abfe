/*
 * Shows a small panel with the code name and, once the platform's updater has answered, the
 * version.
 */
import { CODENAME, tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { Modal } from '../../../kit/controls/index.ts';
import { useAppStore } from '../app-store.ts';

export function AboutDialog({ onClose }: { onClose: () => void }) {
  const updater = useAppStore((app) => app.platform?.updater);
  const [version, setVersion] = useState('');
  // A failed request leaves the version empty, and the filter below then drops it together with
  // its dot.
  useEffect(() => {
    updater?.version().then(setVersion, () => {});
  }, [updater]);
  return (
    <Modal title="Lumivane" onClose={onClose} closeButton width={320}>
      <p className="about-version">
        {[CODENAME, version && tx('版本 {v}', { v: version })].filter(Boolean).join(' · ')}
      </p>
    </Modal>
  );
}

import { tx } from '@lumivane/core/i18n';
import { Smartphone } from 'lucide-react';
import { useEffect, useState } from 'react';
import { PaneSection } from '../../agents/side-pane/index.ts';
import { openSettings, useAppStore } from '../../frame/app/index.ts';

/** The phones and tablets that are connected now; none in a phone's own page. */
export function usePhoneOnline(): { id: string; name: string }[] {
  const remote = useAppStore((app) => app.platform?.remoteHost);
  const [online, setOnline] = useState<{ id: string; name: string }[]>([]);
  useEffect(() => {
    const read = () =>
      void remote?.online().then(
        (devices) => setOnline(devices.filter(({ kind }) => kind !== 'computer')),
        () => {},
      );
    read();
    return remote?.onChanged(read);
  }, [remote]);
  return online;
}

/** In a conversation's overview: who else can see and answer it. */
export function PhonesSection() {
  const phones = usePhoneOnline();
  if (phones.length === 0) return null;
  return (
    <PaneSection title={tx('连着的手机')} more={{ label: tx('设置'), run: () => openSettings('remote') }}>
      {phones.map(({ id, name }) => (
        <div key={id} className="connector-line">
          <Smartphone size={16} aria-hidden />
          <span className="pane-row-label">{name}</span>
        </div>
      ))}
    </PaneSection>
  );
}

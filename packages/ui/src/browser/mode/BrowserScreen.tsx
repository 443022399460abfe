import { tx } from '@lumivane/core/i18n';
import { useStore } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { createGuestPage, GuestView } from '../guest/index.ts';

const page = createGuestPage(useAppStore.getState().platform!.guests!);

export function BrowserScreen() {
  const { url } = useStore(page.store);
  return (
    <div style={{ display: 'flex', flexDirection: 'column', flex: 1, height: '100%' }}>
      <input
        className="text-input"
        aria-label={tx('网址')}
        placeholder={url}
        onKeyDown={(event) => event.key === 'Enter' && void page.load(event.currentTarget.value)}
      />
      {url && <GuestView page={page} />}
    </div>
  );
}

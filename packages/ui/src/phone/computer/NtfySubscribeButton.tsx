/*
 * Asks the hub for its push link once on mounting, and offers a button that opens it through the
 * platform if it passes `isNtfyLink`.
 */
import { tx } from '@lumivane/core/i18n';
import { BellPlus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { corvash } from '../../agents/hub/index.ts';
import { useAppStore } from '../../frame/app/index.ts';
import { IconButton } from '../../kit/controls/index.ts';
import { isNtfyLink } from './links.ts';

/** In the computer's page inside the phone app: lets the phone hear of the hub's reminders. */
export function NtfySubscribeButton() {
  const openNtfy = useAppStore((app) => app.platform!.viaRemote!.openNtfy);
  const [link, setLink] = useState<string | null>(null);
  useEffect(() => {
    const read = async () => setLink((await corvash().pushGet()).link);
    // A failed request leaves `link` null, so the button just does not appear.
    read().catch(() => {});
  }, []);
  // This covers the time before the answer, a missing link and one of another form.
  if (!link || !isNtfyLink(link)) return null;
  return (
    <IconButton label={tx('在 ntfy 里订阅推送')} onClick={() => openNtfy(link)}>
      <BellPlus size={16} aria-hidden />
    </IconButton>
  );
}

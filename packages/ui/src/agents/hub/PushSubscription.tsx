/*
 * Shows a subscribe link when the push information has one, and otherwise tells where to turn
 * reminders on. Until that information arrives, or if the request fails, nothing is shown.
 */
import type { PushInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { MouseEvent } from 'react';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { Row, Section } from '../../kit/controls/index.ts';
import { corvash } from './store.ts';

/** On a phone: how it subscribes to the computer's reminders. */
export default function PushSubscription() {
  const phone = useAppStore((app) => app.platform?.viaRemote);
  const [push, setPush] = useState<PushInfo>();
  useEffect(() => void corvash().pushGet().then(setPush, console.warn), []);
  if (!push) return null;
  const { link } = push;
  // Without `phoneNav` the click is left alone and the link opens by itself. With it, the default
  // has to be prevented, or the page would follow the link as well. `link` is set here because the
  // handler belongs to the anchor that is rendered only with a link.
  function open(event: MouseEvent): void {
    // Only the phone app can pass it on; a browser asks the system itself.
    if (!phone?.phoneNav) return;
    event.preventDefault();
    phone.openNtfy(link!);
  }
  return (
    <Section
      title={tx('手机推送')}
      note={tx('确认卡片没人看时，ntfy 应用会提醒这台手机。推送里只有件数和一个链接，没有任何内容。')}
    >
      {link ? (
        <Row label={tx('要先装好 ntfy 应用')} note={tx('这个地址只属于这台手机，不要给别人')}>
          <a className="btn s" href={link} onClick={open}>
            {tx('在 ntfy 里订阅')}
          </a>
        </Row>
      ) : (
        <Row label={tx('推送没有打开')} note={tx('在电脑上的「设置 → Corvash → 手机推送」里打开。')} />
      )}
    </Section>
  );
}

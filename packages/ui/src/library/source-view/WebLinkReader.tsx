/*
 * Reads a kept web link from the vault and hands it to a render function, which decides how the
 * page is shown. The reader here uses that to offer a plain link that opens outside the app.
 * Waiting and unreadable files are dealt with before the render function is called, so it gets a
 * parsed link each time.
 */
import { tx } from '@lumivane/core/i18n';
import { decodeText } from '@lumivane/core/text';
import { ExternalLink, Globe } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import type { ReaderProps } from '../reading/index.ts';
import { parseWebLink, type WebLink } from './web-link.ts';

/** Reads a link's file, and shows what `children` makes of it. */
export function WithWebLink({ set, source, children }: ReaderProps & { children(link: WebLink): ReactNode }) {
  const vault = useAppStore((app) => app.vault);
  // Used only to run the effect again when the file's content changes under the same path.
  const version = useAppStore((app) => app.vault?.sourceVersion(set, source.path));
  // Undefined while nothing has been read yet, null when the file is missing, fails to load or
  // holds no web address.
  const [link, setLink] = useState<WebLink | null | undefined>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version is to be read again
  useEffect(() => {
    // Reads can end out of order. The cleanup turns this off, so a late answer for an earlier
    // source or version is dropped.
    let wanted = true;
    const show = (found: WebLink | null) => wanted && setLink(found);
    vault?.readSource(set, source.path).then(
      (bytes) => show(bytes && parseWebLink(decodeText(bytes))),
      () => show(null),
    );
    return () => {
      wanted = false;
    };
  }, [vault, set, source.path, version]);

  if (link === undefined) return <div className="pane-waiting" aria-busy="true" />;
  if (link === null) {
    return (
      <div className="empty">
        <Globe size={32} strokeWidth={1.4} aria-hidden />
        <strong>{tx('这个网页链接读不出来')}</strong>
      </div>
    );
  }
  return children(link);
}

/** Where there is no built-in browser, a kept address opens in the system's. */
export default function WebLinkReader(props: ReaderProps) {
  return <WithWebLink {...props}>{(link) => <OutsideLink link={link} />}</WithWebLink>;
}

function OutsideLink({ link }: { link: WebLink }) {
  // A link without a title is headed by its site's name.
  return (
    <div className="empty web-link">
      <Globe size={32} strokeWidth={1.4} aria-hidden />
      <strong>{link.title || link.site}</strong>
      <p className="web-link-address">{link.address}</p>
      <a className="btn p" href={link.address} target="_blank" rel="noopener noreferrer">
        <ExternalLink size={15} aria-hidden />
        {tx('在浏览器里打开')}
      </a>
      <p className="hint">{tx('网页在系统的浏览器里打开。把它存在这里，是为了和这个集合的其他原文放在一起。')}</p>
    </div>
  );
}

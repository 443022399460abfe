import type { MouseEvent, ReactNode } from 'react';
import { shortUrl } from '../../frame/app/index.ts';
import { SiteIcon } from '../addresses/index.ts';

export type OpenSite = (url: string, inNewTab: boolean) => void;

/** The middle button, and a click with Control or Command, ask for a new tab. */
export const siteClicks = (url: string, open: OpenSite) => ({
  onClick: ({ ctrlKey, metaKey }: MouseEvent) => open(url, ctrlKey || metaKey),
  onAuxClick: ({ button }: MouseEvent) => button === 1 && open(url, true),
});

interface SiteRowProps {
  url: string;
  title: string;
  /** Stands before the address. */
  note?: string;
  onOpen: OpenSite;
  children: ReactNode;
}

export const SiteRow = ({ url, title, note, onOpen, children }: SiteRowProps) => (
  <div className="web-row">
    <button type="button" className="web-row-main" title={`${title}\n${url}`.trim()} {...siteClicks(url, onOpen)}>
      <SiteIcon url={url} />
      <span className="web-row-text">
        <span>{title || shortUrl(url)}</span>
        <small>{note ? `${note} · ${shortUrl(url)}` : shortUrl(url)}</small>
      </span>
    </button>
    {children}
  </div>
);

/*
 * Shows links to the web site, the feedback page and the privacy page, leaving out those without
 * an address.
 */
import { tx } from '@lumivane/core/i18n';
import { feedbackPage, webSite } from './sites.ts';

/** The product's pages, which open outside the application. */
export function SiteLinks() {
  // The && keeps an empty webSite empty, so the privacy link disappears with it.
  const links = [
    { address: webSite, name: tx('官网') },
    { address: feedbackPage, name: tx('反馈与问题') },
    { address: webSite && `${webSite.replace(/\/$/, '')}/privacy/`, name: tx('隐私') },
  ];
  return (
    <p className="site-links">
      {links
        .filter(({ address }) => address !== '')
        .map(({ address, name }) => (
          <a key={address} href={address} target="_blank" rel="noopener noreferrer">
            {name}
          </a>
        ))}
    </p>
  );
}

import './controls.css';

export { Dropdown } from './Dropdown.tsx';
export { useLongPress } from './long-press.ts';
export { type OpenSite, SiteRow, siteClicks } from './SiteRow.tsx';
export { useSiteSearch } from './site-search.tsx';
export { orSay, Spinner, Switch, say } from './small.tsx';

import './quick-open.css';

export { QuickOpenRoot } from './QuickOpenRoot.tsx';

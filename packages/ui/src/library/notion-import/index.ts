export { notionBridge, openNotionImport } from './store.ts';

/*
 * Registers the import's layer as a view, its label translated when asked for.
 */
import { tx } from '@lumivane/core/i18n';
import { registerView } from '../../frame/app/index.ts';
import { NotionImportLayer } from './NotionImportLayer.tsx';

registerView('layer', { id: 'notion-import', label: () => tx('从 Notion 导入'), component: NotionImportLayer });

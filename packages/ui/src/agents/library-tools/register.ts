import { registerPageTools } from '../page-tools/index.ts';

registerPageTools(/^app_/, async ({ name, args }) => (await import('./run.ts')).runLibraryTool(name, args));

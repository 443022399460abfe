import { registerPageTools } from '../page-tools/index.ts';

registerPageTools(/^app_/, async (call) => (await import('./run.ts')).runForChat(call));

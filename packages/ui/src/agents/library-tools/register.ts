import { useAppStore } from '../../frame/app/index.ts';
import { registerPageTools } from '../page-tools/index.ts';

// Kept, since even a repeated import takes longer than most of the tools.
let tools: typeof import('./run.ts') | undefined;

registerPageTools(/^app_/, async (call) => {
  await useAppStore.getState().vault?.read();
  tools ??= await import('./run.ts');
  return tools.runForChat(call);
});

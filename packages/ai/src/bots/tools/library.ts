/*
 * Offers the library's tools to a bot, passing calls through `appToolArgs` to the library port.
 * Names in `NOT_FOR_BOT` are left out, and deleting tools also get an `about` that fetches a text
 * on their targets. The tools of one `libraryTools` call share `hasReadCards`, which goes along
 * with their calls.
 */
import type { RunId } from '@lumivane/core/bots';
import { APP_TOOL_DECLS, NOT_FOR_BOT } from '../../library-tools/index.ts';
import type { LibraryPort } from '../ports/index.ts';
import { appToolArgs, type LibraryScope } from './library-arguments.ts';
import { type BotTool, botTool } from './tool.ts';

/**
 * The name matters only for a tool that writes, and `_delete_` needs both underscores.
 */
const kindOf = (name: string, writes: boolean) => {
  if (!writes) return 'read';
  return /_delete_/.test(name) ? 'delete' : 'write';
};

export const libraryTools = (
  library: LibraryPort,
  caller: { runId: RunId; session: string; hasReadCards?: boolean },
  scope: LibraryScope,
): BotTool[] => {
  let { hasReadCards } = caller;
  return APP_TOOL_DECLS.filter(({ name }) => !NOT_FOR_BOT.includes(name)).map((decl) => ({
    ...botTool(
      { name: decl.name, label: decl.label, description: decl.description, parameters: decl.parameters },
      { family: 'app', kind: kindOf(decl.name, decl.write !== undefined) },
      async (args, { signal }) => {
        const result = await library.call(decl.name, appToolArgs(decl.name, args, scope), {
          ...caller,
          hasReadCards,
          signal,
        });
        // Reached only when the library has answered; a rejected call leaves the flag as it was.
        hasReadCards = true;
        const { text, touched, provenance, image } = result;
        return { text, details: { library: { touched, provenance } }, ...(image && { images: [image] }) };
      },
    ),
    // Nothing else that a bot does in the library is asked about as a rule.
    ...(kindOf(decl.name, true) === 'delete' && {
      // Uses the same `appToolArgs` as the call itself, so the text concerns the same targets, and
      // arguments that would be refused there are refused here too.
      about: async (args: Record<string, unknown>) =>
        (await library.call('app_targets', appToolArgs(decl.name, args, scope), caller)).text,
    }),
  }));
};

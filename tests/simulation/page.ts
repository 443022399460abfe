// What a person does in a page, and how it reaches the main process.
export { openChannel } from '../../packages/runtime/src/page/channel.ts';
export { leaveInOrder } from '../../packages/runtime/src/page/leaving.ts';
export * from '../../packages/ui/src/agents/chat/index.ts';
export { followRestored } from '../../packages/ui/src/agents/composer/attachments.ts';
export { draftOf, recallDraft, setDraftText, takeDraft } from '../../packages/ui/src/agents/composer/drafts.ts';
export { sendDraft } from '../../packages/ui/src/agents/zarize/pane/send.ts';
export { useAppStore } from '../../packages/ui/src/frame/app/index.ts';
export { saveAll, useUnsaved } from '../../packages/ui/src/frame/app/saving/unsaved.ts';
export { makeApi } from '../../src/bridge/index.ts';
export { desktopPlatform } from '../../src/renderer/platform/desktop.ts';
export { createConnection } from '../../src/renderer/remote/connection.ts';
export { phoneExtras } from '../../src/renderer/remote/extras.ts';

import './composer.css';

export { focusComposer } from '../thread/index.ts';

export { attachFiles, removeChatPictures, shrinkAttachedImage, storePictures, uploadFiles } from './attachments.ts';
export { attempt, sendInOrder } from './attempt.ts';
export { ChatViews } from './ChatViews.tsx';
export { ComposerBox, LookingOnly, useFileDrop, useWayToCard } from './ComposerBox.tsx';
export { ContextRing } from './ContextRing.tsx';
export { shortSpan, timeAgo, useMinute } from './clock.ts';
export { Dial, DialItem } from './Dial.tsx';
export {
  addAttachments,
  type Draft,
  draftOf,
  dropDraft,
  isBlank,
  newAttachment,
  removeAttachment,
  returnDraft,
  setDraftText,
  takeDraft,
  useDraft,
} from './drafts.ts';
export { EffortDial } from './EffortDial.tsx';
export { EndedWorkBar } from './EndedWorkBar.tsx';
export { EnginePicker, useChatEngine } from './EnginePicker.tsx';
export { GrowingTextBox } from './GrowingTextBox.tsx';
export { goOnHint, type SendMode } from './keys.ts';
export { EffortPicker, ModelPicker, useChatModel } from './ModelPicker.tsx';
export { completeMention, mentionOf } from './mentions.ts';
export { PermPicker, permLevels } from './PermPicker.tsx';
export { Pill, type PillAction } from './Pill.tsx';
export { QueueBar } from './QueueBar.tsx';
export { QueueList } from './QueueList.tsx';
export { RewindUndoBar } from './RewindUndoBar.tsx';
export { parseSlash, slashWord, useSlashItems } from './slash.ts';
export { showUnderway, Underway } from './Underway.tsx';
export { WritingField } from './WritingField.tsx';

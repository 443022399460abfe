export { effortLabel, findModel, type ModelOption, modelGroups } from './choices.ts';
export { ModelRow, type ModelRowProps } from './ModelRow.tsx';
export { NoModelWelcome } from './NoModelWelcome.tsx';
export { changeAiSettings, loadModels, notePickedModel, useAiStatus, useModels } from './store.ts';

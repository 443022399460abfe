export { MAX_KEPT_DIFF, unifiedDiff } from './diff.ts';
export { readFileTool, readOpenFile, type ToolOut } from './read.ts';
export { readRegularFile, tellLibrary, writeThrough } from './regular-file.ts';
export { globTool, grepTool, wsList } from './search.ts';
export { type Edit, editBytes, type FileChange, ownFile, previewEdit, previewWrite, wsEdit, wsWrite } from './write.ts';

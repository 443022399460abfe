export { cloneUrlAllowed, redactInText, withoutCredentials } from './clone-url.ts';
export { folderName, isQuickFolder, numberedFolder, projectFolderName, repositoryName } from './names.ts';

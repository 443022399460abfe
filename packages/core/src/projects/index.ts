export { cloneUrlAllowed, redactInText, withoutCredentials } from './clone-url.ts';
export { folderName, numberedFolder, projectFolderName, repositoryName } from './names.ts';

export { cloneUrlAllowed, redactInText, withoutCredentials } from './clone-url.ts';
export { folderName, projectFolderName, repositoryName } from './names.ts';

export { cloneUrlAllowed, redactInText, withoutCredentials } from './clone-url.ts';
export { projectFolderName, repositoryName } from './names.ts';

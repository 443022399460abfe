export { browserContext, listAiTabs, openAiTab, type PageTabEntry, showAiTab } from './ai-tabs.ts';
export {
  closeGroup,
  collapseGroup,
  dissolveGroup,
  GROUP_COLORS,
  groupColor,
  groupTab,
  openTabGroup,
  patchGroup,
  pinGroup,
  setTabGroup,
} from './groups.ts';
export { groupFiles, type SharedGroup, sharedGroups, unshareGroup } from './shared-groups.ts';
export {
  activeTab,
  type BrowserTab,
  isLoadingTitle,
  patchTab,
  type TabGroup,
  tabById,
  tabLabel,
  useTabs,
} from './store.ts';
export {
  activateTab,
  canReopen,
  closeBrowserTab,
  dropDownloadTabs,
  leaveTabs,
  loadInTab,
  mayLeaveTabs,
  moveTab,
  openFrom,
  openPopup,
  openTab,
  pageOf,
  paneLinks,
  reopenTab,
} from './tabs.ts';

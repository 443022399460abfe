import type { AgentEvents, AgentRequests } from './agent.ts';
import type { ApprovalEvents, ApprovalRequests } from './approvals.ts';
import type { BackupEvents, BackupRequests } from './backup.ts';
import type { BookmarkRequests } from './bookmarks.ts';
import type { BrowserEvents, BrowserRequests } from './browser.ts';
import type { ChatEvents, ChatRequests } from './chat.ts';
import type { CodingEvents, CodingRequests } from './coding.ts';
import type { ConnectorRequests } from './connectors.ts';
import type { CorvashRequests } from './corvash.ts';
import type { CorvashCheckpointRequests } from './corvash-checkpoints.ts';
import type { CorvashHostRequests } from './corvash-host.ts';
import type { CorvashPrivacyRequests } from './corvash-privacy.ts';
import type { CorvashTransferRequests } from './corvash-transfer.ts';
import type { CorvashTurnRequests } from './corvash-turns.ts';
import type { CorvashUpdateRequests } from './corvash-updates.ts';
import type { DudorEvents, DudorRequests } from './dudor.ts';
import type { GuestEvents, GuestRequests } from './guests.ts';
import type { KernelEvents, KernelRequests } from './kernel.ts';
import type { LanguageRequests } from './language.ts';
import type { LibraryEvents, LibraryRequests } from './library.ts';
import type { LocalModelEvents, LocalModelRequests } from './local-models.ts';
import type { ModelEvents, ModelRequests } from './models.ts';
import type { NotionEvents, NotionRequests } from './notion-import.ts';
import type { OutsideAgentEvents, OutsideAgentRequests } from './outside-agents.ts';
import type { PageScriptEvents, PageScriptRequests } from './page-script.ts';
import type { PageToolEvents, PageToolRequests } from './page-tools.ts';
import type { ProjectFileEvents, ProjectFileRequests } from './project-files.ts';
import type { ProjectGitEvents, ProjectGitRequests } from './project-git.ts';
import type { QuickOpenEvents, QuickOpenRequests } from './quick-open.ts';
import type { ScheduleEvents, ScheduleRequests } from './schedules.ts';
import type { SemanticEvents, SemanticRequests } from './semantic.ts';
import type { SkillRequests } from './skills.ts';
import type { SubagentRequests } from './subagents.ts';
import type { SyncEvents, SyncRequests } from './sync.ts';
import type { TerminalEvents, TerminalRequests } from './terminal.ts';
import type { TexRequests } from './tex.ts';
import type { UnbuiltEvents, UnbuiltRequests } from './unbuilt.ts';
import type { UpdateEvents, UpdateRequests } from './updates.ts';
import type { WindowEvents, WindowRequests } from './windows.ts';
import type { WorkspaceRequests } from './workspace.ts';

/** Every request that a page can make: channel name to the shape of its handler. */
export interface Requests
  extends WindowRequests,
    LibraryRequests,
    LanguageRequests,
    ModelRequests,
    LocalModelRequests,
    QuickOpenRequests,
    UpdateRequests,
    WorkspaceRequests,
    ApprovalRequests,
    ProjectFileRequests,
    AgentRequests,
    SubagentRequests,
    ChatRequests,
    PageToolRequests,
    ScheduleRequests,
    SkillRequests,
    KernelRequests,
    TexRequests,
    SyncRequests,
    GuestRequests,
    PageScriptRequests,
    DudorRequests,
    CorvashRequests,
    CorvashCheckpointRequests,
    CorvashHostRequests,
    CorvashPrivacyRequests,
    CorvashTransferRequests,
    CorvashTurnRequests,
    CorvashUpdateRequests,
    BrowserRequests,
    BookmarkRequests,
    BackupRequests,
    ConnectorRequests,
    NotionRequests,
    SemanticRequests,
    OutsideAgentRequests,
    CodingRequests,
    ProjectGitRequests,
    TerminalRequests,
    UnbuiltRequests {}

/** Every message that the main process sends to pages: channel name to its arguments. */
export interface Events
  extends WindowEvents,
    LibraryEvents,
    ModelEvents,
    LocalModelEvents,
    QuickOpenEvents,
    UpdateEvents,
    ApprovalEvents,
    ProjectFileEvents,
    AgentEvents,
    ChatEvents,
    PageToolEvents,
    ScheduleEvents,
    KernelEvents,
    SyncEvents,
    GuestEvents,
    PageScriptEvents,
    DudorEvents,
    BrowserEvents,
    BackupEvents,
    NotionEvents,
    SemanticEvents,
    OutsideAgentEvents,
    CodingEvents,
    ProjectGitEvents,
    TerminalEvents,
    UnbuiltEvents {}

export type * from './agent.ts';
export type * from './approvals.ts';
export type * from './backup.ts';
export type * from './bookmarks.ts';
export type * from './browser.ts';
export type * from './chat.ts';
export type * from './coding.ts';
export type * from './connectors.ts';
export type * from './corvash.ts';
export type * from './corvash-checkpoints.ts';
export type * from './corvash-events.ts';
export type * from './corvash-host.ts';
export type * from './corvash-privacy.ts';
export type * from './corvash-transfer.ts';
export type * from './corvash-turns.ts';
export type * from './corvash-updates.ts';
export type * from './dudor.ts';
export type * from './guests.ts';
export type * from './kernel.ts';
export type * from './language.ts';
export type * from './library.ts';
export type * from './local-models.ts';
export type * from './models.ts';
export type * from './notion-import.ts';
export type * from './outside-agents.ts';
export type * from './page-script.ts';
export type * from './project-files.ts';
export type * from './project-git.ts';
export type * from './quick-open.ts';
export type * from './schedules.ts';
export type * from './semantic.ts';
export type * from './skills.ts';
export type * from './subagents.ts';
export * from './sync.ts';
export type * from './terminal.ts';
export type * from './tex.ts';
export type * from './unbuilt.ts';
export type * from './updates.ts';
export type * from './windows.ts';
export type * from './workspace.ts';

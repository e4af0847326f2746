import type { SubagentSummary } from '@varnok/desktop/shared/session-records';
import { createContext } from 'react';
import type { SubagentAnimal } from '../../records/subagents';

/** What steps need of the session around them. */
export interface Branch {
  /** Project folder. */
  directory: string;
  session: string;
  children: readonly SubagentSummary[];
  avatars: ReadonlyMap<string, SubagentAnimal>;
  /** Leads to the connection of an app. */
  reconnectApp?: (app: string) => void;
}

export const BranchContext = createContext<Branch | undefined>(undefined);

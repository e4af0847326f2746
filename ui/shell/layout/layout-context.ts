import { createContext, type ReactNode, useContext } from 'react';
import type { SideControlsProps } from './side-controls';

/** What the application layout gives Chat and Create. */
export interface ApplicationLayoutContext {
  /** Chat is what the window shows. */
  visible: boolean;
  /** The user is on the way from Chat to somewhere else; what only makes sense on screen ends now. */
  leaving: boolean;
  /** Goes to a route, after a question when a settings page has unsaved changes. */
  navigate: (route: string) => void;
  /** The same for a product: Chat and Create come back as they were left. */
  switchProduct: (route: string) => void;
  /** Chat reports a conversation that the service now knows. */
  created: (conversationId: string) => void;
  /** Present in the desktop's window: the sidebar draws these controls first. */
  renderDesktopControls?: (props: SideControlsProps) => ReactNode;
}

export const LayoutContext = createContext<ApplicationLayoutContext | null>(null);

export function useApplicationLayout(): ApplicationLayoutContext {
  const context = useContext(LayoutContext);
  if (!context) throw new Error('Application layout required');
  return context;
}

import type { ModelChoice, ModelEntry } from '@varnok/desktop/shared/code-records';
import type { CodeViewEvent } from '@varnok/desktop/shared/session-records';
import { watch } from '@varnok/shell/lib/watch';
import { withEntry } from '@varnok/shell/lib/with-entry';
import { storeModelChoice } from '@varnok/shell/models/model-choice';
import { latestVarnokModel, shownMessages } from '../records/messages';
import { currentPlace } from './current-session';
import { fitModelChoice } from './model-list';
import { type WorkspaceStore } from './workspace-state';
import { storeLastProject, storeSessionModels } from './workspace-storage';

interface ChoiceFacts {
  /** Made by hand for this conversation. */
  own: ModelChoice | undefined;
  /** Of new conversations. */
  otherwise: ModelChoice;
  live: CodeViewEvent | undefined;
  opening: boolean;
  /** From the list of conversations. */
  lastModel: string | undefined;
  models: readonly ModelEntry[] | undefined;
}

/** The model that the next message goes to: the chosen one, else the one that answered last. */
export function resolveModelChoice({ own, otherwise, live, opening, lastModel, models }: ChoiceFacts): ModelChoice {
  const used = opening || !live ? undefined : latestVarnokModel(shownMessages(live.view));
  const listed = opening || live?.view.status !== 'ready' ? lastModel : undefined;
  const inferred: ModelChoice | undefined = used
    ? { kind: 'manual', ...used }
    : listed === undefined
      ? undefined
      : { kind: 'manual', id: listed };
  return fitModelChoice(own ?? inferred ?? otherwise, models);
}

export function createModelChoices(store: WorkspaceStore) {
  return {
    /** The user's choice, for a session or for new conversations. */
    choose: (session: string | undefined, choice: ModelChoice) =>
      store.setState(({ sessionModels }) =>
        session === undefined ? { model: choice } : { sessionModels: withEntry(sessionModels, session, choice) },
      ),
    /** What a message went to stays with its session. */
    remember(session: string | undefined, choice: ModelChoice) {
      if (session === undefined) return;
      const { project } = currentPlace(store.getState());
      store.setState((state) => ({
        lastProject: project ?? state.lastProject,
        ...(!state.sessionModels.has(session) && { sessionModels: withEntry(state.sessionModels, session, choice) }),
      }));
    },
    /** A copy of a session goes on with the same model. */
    copy: (from: string | null, to: string) =>
      store.setState(({ sessionModels }) => {
        const choice = from === null ? undefined : sessionModels.get(from);
        return choice ? { sessionModels: withEntry(sessionModels, to, choice) } : {};
      }),
    /** Keeps them for the next load of the page. */
    follow() {
      watch(store, ({ model }) => model, storeModelChoice);
      watch(store, ({ sessionModels }) => sessionModels, storeSessionModels);
      watch(store, ({ lastProject }) => lastProject, storeLastProject);
    },
  };
}

export type ModelChoices = ReturnType<typeof createModelChoices>;

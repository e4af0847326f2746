import type { RestoreDraft } from '@varnok/desktop/shared/code-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { code } from '@varnok/shell/bridge';
import { blockToken } from '../message/composer-tokens';
import type { Conversations } from '../workspace/conversations';
import { skillsPlace } from '../workspace/current-session';
import type { HistoryActions } from '../workspace/history-actions';
import type { WorkspaceStore } from '../workspace/workspace-state';

interface PreparedSessionsOptions {
  store: WorkspaceStore;
  conversations: Conversations;
  history: Pick<HistoryActions, 'restoreDraft'>;
}

const CREATOR = 'skill-creator';

/** New conversations that begin with words of ours. Failures go to the caller. */
export function createPreparedSessions({ store, conversations, history }: PreparedSessionsOptions) {
  const begin = async (folder: string, draft: RestoreDraft, build = false) => {
    const isLatest = conversations.begin();
    await code.call('session.new', { directory: folder });
    if (build) await code.call('session.setMode', { directory: folder, mode: 'build' });
    if (!isLatest()) return;
    const state = store.getState();
    const { folder: shown, isProject } = skillsPlace(state);
    const { project } = state.active;
    conversations.madeFolder.set(undefined);
    conversations.setActive({
      folder: (isProject && shown) || null,
      session: null,
      ...(isProject && project !== undefined && { project }),
    });
    // Somebody may be writing there already.
    history.restoreDraft(folder, draft, { isAdded: true });
    store.setState({ notice: undefined, page: undefined });
  };

  return {
    /** Names a connected app in a new message. */
    async withApp(app: { id: string; name: string }) {
      const { folder } = skillsPlace(store.getState());
      if (folder) await begin(folder, { text: `${blockToken({ kind: 'app', app })} ` }, true);
    },
    /** Asks for a new skill, with the help of the skill that makes skills. */
    async forSkill() {
      const { folder, isProject } = skillsPlace(store.getState());
      if (!folder) return;
      const listed: unknown = await code.call('skills.list', { directory: folder }).catch(() => []);
      const creator = (Array.isArray(listed) ? listed : []).find(
        (skill) => isPlainObject(skill) && skill.id === CREATOR && skill.available === true,
      );
      const token = `$${CREATOR}`;
      const where = isProject
        ? 'First ask whether it is for me (~/.varnok/skills) or for this project (.agents/skills).'
        : 'Save it as a personal skill in ~/.varnok/skills.';
      const text = `${creator ? `${token} ` : ''}Help me create a new skill. ${where}`;
      const mention = { start: 0, end: token.length, text: token };
      const skill = creator && {
        id: CREATOR,
        name: optionalString(creator.name),
        path: optionalString(creator.path),
        mention,
      };
      await begin(folder, { text, ...(skill && { skills: [skill] }) });
    },
  };
}

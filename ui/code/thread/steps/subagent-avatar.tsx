import { SmallIcon } from '@varnok/shell/kit/icon';
import type { SubagentAnimal } from '../../records/subagents';
import './subagent-avatar.css';

/** Tells subagents apart. The drawing takes the colour of the text. */
export function SubagentAvatar({ animal, active }: { animal: SubagentAnimal | undefined; active?: boolean }) {
  return (
    <span className="subagent-avatar" data-active={active ? '' : undefined} aria-hidden="true">
      {animal ? <i style={{ maskImage: `url(/subagents/${animal}.png)` }} /> : <SmallIcon n="bot" s={14} />}
    </span>
  );
}

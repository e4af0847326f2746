import { Component, type ReactNode } from 'react';
import { Icon } from './icon';

interface BoundaryProps {
  /** What can't be drawn, as in "This tab". */
  name: string;
  children: ReactNode;
}

/** A part of the page whose failure leaves the rest as it is. React tells of one only to a class. */
export class Boundary extends Component<BoundaryProps, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError = () => ({ failed: true });

  override render() {
    if (!this.state.failed) return this.props.children;
    return (
      <div className="alert failed boundary" role="alert">
        <Icon name="triangle-alert" size={16} />
        <p>{this.props.name} can’t be shown.</p>
        <button type="button" className="button low" onClick={() => this.setState({ failed: false })}>
          Try again
        </button>
      </div>
    );
  }
}

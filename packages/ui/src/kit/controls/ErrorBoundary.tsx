import { tx } from '@lumivane/core/i18n';
import { Component, type ReactNode } from 'react';

interface Props {
  /** Names the panel in the message. */
  label: string;
  children?: ReactNode;
}

/** Shows a panel's failure in its own place, while the rest of the page goes on. */
export class ErrorBoundary extends Component<Props, { error: unknown; failed: boolean }> {
  override state = { error: null, failed: false };

  static getDerivedStateFromError(error: unknown) {
    return { error, failed: true };
  }

  override componentDidCatch(error: unknown): void {
    console.error(`[${this.props.label}]`, error);
  }

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    const error: unknown = this.state.error;
    return (
      <div className="empty" role="alert" data-crashed={this.props.label}>
        <strong>{tx('{label}出了点问题', { label: this.props.label })}</strong>
        <p className="empty-detail">{error instanceof Error ? error.message : String(error)}</p>
        <button type="button" className="btn p" onClick={() => this.setState({ error: null, failed: false })}>
          {tx('重试')}
        </button>
      </div>
    );
  }
}

/*
 * Catches what its children throw while they are drawn and shows a failure with a button that
 * clears the error, so that the children are mounted afresh.
 */
import { Component, type ReactNode } from 'react';
import { Failure } from '../components/states/Failure';

/** One sheet that breaks leaves the rest of the page at work. */
export class SheetBoundary extends Component<{ children: ReactNode }, { error?: unknown }> {
  override state: { error?: unknown } = {};

  /**
   * React merges the returned object into the state, and the render that follows takes the failure
   * branch.
   */
  static getDerivedStateFromError = (error: unknown) => ({ error });

  override render(): ReactNode {
    const { error } = this.state;
    if (error === undefined) return this.props.children;
    return (
      <Failure
        title="This sheet could not be drawn"
        about="Your agents work on, and nothing is lost."
        details={error instanceof Error ? error.stack : String(error)}
        onTryAgain={() => this.setState({ error: undefined })}
      />
    );
  }
}

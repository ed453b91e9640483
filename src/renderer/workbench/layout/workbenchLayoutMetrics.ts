/** Widths in pixels of the page. */
export const workbenchLayoutMetrics = {
  navigationExpandedWidth: 224,
  navigationCollapsedWidth: 60,
  assistantMinWidth: 380,
  /** Unless half of the space that it shares with the workspace is more. */
  assistantMaxWidth: 720,
  workspaceMinWidth: 680,
  workspaceAssistantDividerWidth: 1,
  workspaceAssistantDividerHitAreaWidth: 12,
  assistantHistoryWidth: 240,
  /** The board tree of the analysis pages, inside the navigation column. */
  secondaryNavWidth: 175,
  defaultRatio: 0.64,
  minRatio: 0.1,
  maxRatio: 0.9,
} as const;

// The application's page isn't built yet. It has no drafts, and says so, so that a quit needn't wait.
const { onPrepare, acknowledge } = window.chatComposerDraftLifecycleAPI;
onPrepare((requestId) => acknowledge(requestId, true));

/*
 * Connects the chat composer to what a message from Home needs: the chosen model, the
 * authorization preference, the draft and the scope it is sent in. The draft and the scope come
 * from the page through the props, while the model and the authorization are held by hooks that
 * share one transport and one name. A sent payload goes to `sendFromHome` along with the scope.
 */
import { type Ref, useState } from "react";
import { useChatTransport } from "../../chat/runtime/ChatProvider.tsx";
import type { ChatSendPayload } from "../../chat/runtime/requests/ChatSendPayload.ts";
import { AuthorizationControl } from "../../chat/ui/composer/authorization/AuthorizationControl.tsx";
import { useAuthorizationPreference } from "../../chat/ui/composer/authorization/useAuthorizationPreference.ts";
import { ChatComposer } from "../../chat/ui/composer/ChatComposer.tsx";
import type { ChatComposerHandle } from "../../chat/ui/composer/ChatComposerProps.ts";
import { desktopComposerFiles } from "../../chat/ui/composer/desktopComposerFiles.ts";
import { SelectionModelPicker } from "../../chat/ui/composer/models/SelectionModelPicker.tsx";
import { useModelSelection } from "../../chat/ui/composer/models/useModelSelection.ts";
import { type SessionScope, useReadyScope } from "../../shell/state/sessionScope.ts";
import { openFilePreview, showFileOpenFailure } from "../../workbench/open/openFilePreview.ts";
import { sendFromHome } from "./sendFromHome.ts";

interface HomeComposerProps {
  composerRef: Ref<ChatComposerHandle>;
  /**
   * HomePage passes `editable` as false while this is null, which makes `canSend` false too.
   */
  scope: SessionScope | null;
  /** Composers of new sessions with the same key show the same model. */
  scopeKey: string | null;
  /**
   * Sending needs this and a ready agent, whereas writing needs only this. A message can therefore
   * be written while the agent is still starting.
   */
  editable: boolean;
  draft: ChatSendPayload | null | undefined;
  isUnsaved: boolean;
  onDraftChange(draft: ChatSendPayload | null): void;
  onNotice(message: string): void;
}

/**
 * The model selection and the authorization preference are both kept under this name.
 */
const SELECTION_NAME = "home-composer";

/** The composer whose message starts a new session in the assistant panel. */
export function HomeComposer(props: HomeComposerProps) {
  const { composerRef, scope, scopeKey, editable, draft, onDraftChange, onNotice } = props;
  const transport = useChatTransport();
  // One selection serves the check before sending, the model shown and the picker. A second call
  // for one of them could let the picker and the sent message disagree.
  const model = useModelSelection(transport, null, SELECTION_NAME, undefined, onNotice, scopeKey);
  const authorization = useAuthorizationPreference(transport, null, SELECTION_NAME);
  // Plain state of this component, not part of the draft props. It is gone once the component
  // mounts anew, as when HomePage changes its key for another account or company.
  const [requestedMode, setRequestedMode] = useState<"plan">();
  // Until the agent serves, a message is safer here, as a draft, than in the panel's queue.
  const isAgentReady = useReadyScope() !== null;

  return (
    <ChatComposer
      ref={composerRef}
      variant="home"
      {...desktopComposerFiles}
      editable={editable}
      canSend={editable && isAgentReady}
      beforeSend={model.beforeSend}
      onSend={(payload) => sendFromHome(payload, scope)}
      fetchSkills={() => transport.getSkillList()}
      onOpenFile={(path) => void openFilePreview({ path, openedBy: "chat" }).catch(showFileOpenFailure)}
      modelRef={model.selectedModelRef}
      modelDisplayName={model.selectedModelDisplayName}
      rightActions={(at) => <SelectionModelPicker {...at} selection={model} side="bottom" />}
      authorizationPreference={authorization.value}
      authorizationControl={<AuthorizationControl preference={authorization} />}
      restoreDraft={draft}
      onDraftChange={onDraftChange}
      isUnsaved={props.isUnsaved}
      requestedMode={requestedMode}
      onRequestedModeChange={setRequestedMode}
    />
  );
}

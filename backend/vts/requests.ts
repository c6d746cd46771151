/*
 * Describes the messages exchanged with VTube Studio as types: what data goes with a request, what
 * its answer looks like and what an event carries. Most shapes are taken from the method
 * signatures of `ApiClient` through the helper types at the end; a few are written by hand where
 * this program needs a different one. The sessions pick from them by the message type, so that one
 * string settles both the data and the answer. The list of event names is the only value that
 * exists at run time: a session subscribes to its entries after each sign-in.
 */
import type { ApiClient } from 'vtubestudio'

/** The requests of VTube Studio's plugin API by message type, each with its data and its answer. */
export interface VtsRequests {
  APIStateRequest: Exchange<'apiState'>
  AuthenticationTokenRequest: Exchange<'authenticationToken'>
  AuthenticationRequest: Exchange<'authentication'>
  /**
   * Written by hand, because `Methods` leaves out the client's event side and so has no method to
   * derive this from. `eventName` accepts only events whose data is declared in `VtsEvents`.
   */
  EventSubscriptionRequest: {
    readonly data: { readonly eventName: EventName; readonly subscribe: boolean; readonly config: object }
    readonly answer: { readonly subscribedEvents: readonly string[] }
  }
  StatisticsRequest: Exchange<'statistics'>
  CurrentModelRequest: Exchange<'currentModel'>
  AvailableModelsRequest: Exchange<'availableModels'>
  ModelLoadRequest: Exchange<'modelLoad'>
  MoveModelRequest: Exchange<'moveModel'>
  HotkeysInCurrentModelRequest: Exchange<'hotkeysInCurrentModel'>
  HotkeyTriggerRequest: Exchange<'hotkeyTrigger'>
  ExpressionStateRequest: Exchange<'expressionState'>
  ExpressionActivationRequest: Exchange<'expressionActivation'>
  ArtMeshListRequest: {
    /**
     * As `undefined` is allowed here, `RequestArguments` lets callers leave the data out.
     */
    readonly data: undefined
    readonly answer: AnswerOfMethod<'artMeshList'> & { readonly artMeshGroups?: readonly ArtMeshGroup[] }
  }
  ColorTintRequest: Exchange<'colorTint'>
  SceneColorOverlayInfoRequest: Exchange<'sceneColorOverlayInfo'>
  GetCurrentModelPhysicsRequest: Exchange<'getCurrentModelPhysics'>
  SetCurrentModelPhysicsRequest: Exchange<'setCurrentModelPhysics'>
  ItemListRequest: {
    readonly data: DataOfMethod<'itemList'>
    /**
     * `Omit` has to come first: a plain intersection would demand the client's type and `ItemFile`
     * together instead of replacing one with the other.
     */
    readonly answer: Omit<AnswerOfMethod<'itemList'>, 'availableItemFiles'> & {
      readonly availableItemFiles: readonly ItemFile[]
    }
  }
  ItemLoadRequest: Exchange<'itemLoad'>
  ItemUnloadRequest: Exchange<'itemUnload'>
  ItemMoveRequest: Exchange<'itemMove'>
  ItemPinRequest: Exchange<'itemPin'>
  PostProcessingListRequest: {
    readonly data: DataOfMethod<'postProcessingList'>
    readonly answer: Omit<AnswerOfMethod<'postProcessingList'>, 'postProcessingEffects'> & {
      readonly postProcessingEffects: readonly Effect[]
    }
  }
  PostProcessingUpdateRequest: {
    readonly data: Omit<DataOfMethod<'postProcessingUpdate'>, 'postProcessingValues'> & {
      /**
       * Values are sent as strings, also for entries whose value is a number or a boolean in
       * `EffectConfig`.
       */
      readonly postProcessingValues?: readonly { readonly configID: string; readonly configValue: string }[]
    }
    readonly answer: AnswerOfMethod<'postProcessingUpdate'>
  }
}

export type RequestType = keyof VtsRequests
export type DataOf<Type extends RequestType> = VtsRequests[Type]['data']
export type AnswerOf<Type extends RequestType> = VtsRequests[Type]['answer']

/** Only newer versions of VTube Studio send groups. In older ones they are only in the model's file. */
export interface ArtMeshGroup {
  readonly groupID: string
  readonly groupName: string
  readonly artMeshNames: readonly string[]
}

export interface ItemFile {
  readonly fileName: string
  readonly type: AnswerOfMethod<'itemList'>['availableItemFiles'][number]['type']
  readonly loadedCount: number
}

export interface Effect {
  readonly internalID: string
  readonly enumID: string
  readonly explanation: string
  readonly effectIsActive: boolean
  readonly effectIsRestricted: boolean
  readonly configEntries: readonly EffectConfig[]
}

/** A value of an effect. VTube Studio sends all members for each, but only those of the entry's own type are filled. */
export interface EffectConfig {
  readonly internalID: string
  readonly enumID: string
  readonly explanation: string
  /** The type of the value in mixed case, such as `Float` and `color`. */
  readonly type: string
  /** True for the entry that switches the effect on when it is above 0. */
  readonly activationConfig: boolean
  readonly floatValue: number
  readonly floatDefault: number
  readonly floatMin: number
  readonly floatMax: number
  readonly intValue: number
  readonly intDefault: number
  readonly intMin: number
  readonly intMax: number
  readonly boolValue: boolean
  readonly boolDefault: boolean
  readonly colorValue: string
  readonly colorDefault: string
  readonly stringValue: string
  readonly stringDefault: string
  readonly sceneItemValue: string
  readonly sceneItemDefault: string
}

/** The events that each session subscribes to. */
export interface VtsEvents {
  ModelLoadedEvent: EventData<'modelLoaded'>
  ModelConfigChangedEvent: EventData<'modelConfigChanged'>
  ItemEvent: EventData<'item'>
  /**
   * The action is widened to any string, so listeners must expect values that the client's own
   * type does not list.
   */
  HotkeyTriggeredEvent: Omit<EventData<'hotkeyTriggered'>, 'hotkeyAction'> & { readonly hotkeyAction: string }
  BackgroundChangedEvent: EventData<'backgroundChanged'>
  PostProcessingEvent: EventData<'postProcessing'>
}

export type EventName = keyof VtsEvents

/**
 * The compiler rejects a misspelt name here but does not notice a forgotten one. An event that is
 * only added to `VtsEvents` is never subscribed to, and cached values that depend on it are then
 * read anew each time.
 */
export const eventNames: readonly EventName[] = [
  'ModelLoadedEvent',
  'ModelConfigChangedEvent',
  'ItemEvent',
  'HotkeyTriggeredEvent',
  'BackgroundChangedEvent',
  'PostProcessingEvent',
]

/**
 * All members that remain must be functions, or `Parameters` and `ReturnType` below do not
 * compile.
 */
type Methods = Omit<ApiClient, 'events' | 'on' | 'off' | 'disconnect' | 'isConnected' | 'isConnecting'>
/**
 * An optional parameter keeps its `undefined` here, which is why `request('CurrentModelRequest')`
 * needs no data.
 */
type DataOfMethod<Method extends keyof Methods> = Parameters<Methods[Method]>[0]
type AnswerOfMethod<Method extends keyof Methods> = Awaited<ReturnType<Methods[Method]>>

interface Exchange<Method extends keyof Methods> {
  readonly data: DataOfMethod<Method>
  readonly answer: AnswerOfMethod<Method>
}

/**
 * The inner `Parameters` finds the callback that `subscribe` takes, the outer one the first
 * argument of that callback, which is the event's data.
 */
type EventData<Name extends keyof ApiClient['events']> = Parameters<
  Parameters<ApiClient['events'][Name]['subscribe']>[0]
>[0]

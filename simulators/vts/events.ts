/*
 * Manages the event subscriptions of plugins and passes on the events that match them. The table
 * `events` says for each known event how a subscription's config is checked and which occurrences
 * it wants. A subscription stores its config in the plugin's session, and `emit` tests that config
 * against the data of each event before it calls the send function given to the constructor. An
 * event without a `wanted` rule goes to all its subscribers.
 */
import type { UnknownRecord } from '../../shared/records.ts'
import { hotkeyActions, isID } from './model-file.ts'
import { ApiError, flagIn, type RequestTable, recordIn, type Session, textIn, textsIn } from './request.ts'

interface EventRule {
  /** Throws for an invalid configuration. */
  readonly check?: (config: UnknownRecord) => void
  readonly wanted?: (config: UnknownRecord, data: UnknownRecord) => boolean
}

const events: Readonly<Record<string, EventRule>> = {
  ModelLoadedEvent: {
    check(config) {
      // An empty list passes, and `isWanted` then takes it as a wish for all models.
      if (!textsIn(config, 'modelID').every(isID)) throw new ApiError(100050, 'A model ID in the config is malformed.')
    },
    wanted: (config, data) => isWanted(textsIn(config, 'modelID'), textIn(data, 'modelID')),
  },
  ModelConfigChangedEvent: {},
  BackgroundChangedEvent: {},
  HotkeyTriggeredEvent: {
    check(config) {
      const action = textIn(config, 'onlyForAction')
      if (action && !hotkeyActions.includes(action))
        throw new ApiError(100100, `There is no hotkey action "${action}".`)
    },
    // `filter(Boolean)` turns an empty action into an empty list, which means all actions. Both
    // conditions have to hold, so a hotkey with the right action is still held back if the API
    // triggered it and the config ignores those.
    wanted: (config, data) =>
      isWanted([textIn(config, 'onlyForAction')].filter(Boolean), textIn(data, 'hotkeyAction')) &&
      !(flagIn(config, 'ignoreHotkeysTriggeredByAPI') && data.hotkeyTriggeredByAPI),
  },
  ItemEvent: {
    wanted(config, data) {
      const instanceIDs = textsIn(config, 'itemInstanceIDs')
      const fileNames = textsIn(config, 'itemFileNames')
      // Without any filter all items are wanted. Otherwise one match is enough, either a whole
      // instance ID or a part of the file name, so `cat` matches `black_cat.png`.
      if (instanceIDs.length + fileNames.length === 0) return true
      const file = textIn(data, 'itemFileName')
      return instanceIDs.includes(textIn(data, 'itemInstanceID')) || fileNames.some(part => file.includes(part))
    },
  },
  PostProcessingEvent: {},
}

function isWanted(wanted: readonly string[], value: string): boolean {
  return wanted.length === 0 || wanted.includes(value)
}

/** Sends events to the plugins that have subscribed to them. */
export class Events {
  readonly #send: (session: Session, event: string, data: UnknownRecord) => void
  /**
   * A session stays in this set after its last subscription is removed. `emit` skips it then
   * because it finds no config, and `sessionEnded` takes it out.
   */
  readonly #subscribers = new Set<Session>()

  constructor(send: (session: Session, event: string, data: UnknownRecord) => void) {
    this.#send = send
  }

  readonly requests: RequestTable = {
    EventSubscriptionRequest: (data, session) => {
      this.#subscribe(session, textIn(data, 'eventName'), flagIn(data, 'subscribe'), recordIn(data, 'config'))
      return { subscribedEventCount: session.subscriptions.size, subscribedEvents: [...session.subscriptions.keys()] }
    },
  }

  emit(event: string, data: UnknownRecord): void {
    for (const session of this.#subscribers) {
      const config = session.subscriptions.get(event)
      if (config && (events[event]?.wanted?.(config, data) ?? true)) this.#send(session, event, data)
    }
  }

  sessionEnded(session: Session): void {
    this.#subscribers.delete(session)
  }

  #subscribe(session: Session, name: string, subscribe: boolean, config: UnknownRecord): void {
    // The name comes from a plugin. Without `hasOwn`, a name such as `toString` would find an
    // inherited member and pass as a known event.
    const rule = Object.hasOwn(events, name) ? events[name] : undefined
    // Unsubscribing without a name removes all subscriptions of the session.
    if (!subscribe && name === '') {
      session.subscriptions.clear()
    } else if (!rule) {
      throw new ApiError(950, `The event "${name}" is unknown.`)
    } else if (subscribe) {
      // Throws before anything is stored, so an invalid config leaves an earlier subscription to
      // this event as it was. A valid one replaces the earlier config.
      rule.check?.(config)
      session.subscriptions.set(name, config)
      this.#subscribers.add(session)
    } else {
      session.subscriptions.delete(name)
    }
  }
}

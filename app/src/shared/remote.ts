/** The link to the user's phone. */
export interface RemoteStatus {
  status: 'off' | 'connecting' | 'online' | 'error'
  serverUrl: string
  /** A cloud service address is configured. */
  enabled: boolean
  error: string
}

// A loopback server that plays the model for AI agents: it asks for the given tool calls, one a turn, and then is done.
import { createServer } from 'node:http'

/** `calls` are `{ tool, input }`. What the agent says to the model is kept in `asked`. */
export async function startModel(calls) {
  const asked = []
  const server = createServer(async (request, response) => {
    let text = ''
    for await (const chunk of request) text += chunk
    // The `responses` and `chat` patterns end with the path, so a query behind it leads to 404;
    // the other two let one follow.
    const protocol = PROTOCOLS.find(({ path }) => request.method === 'POST' && path.test(request.url))
    if (!protocol) return response.writeHead(404).end('{}')
    const body = JSON.parse(text)
    asked.push({ url: request.url, text, body })
    // A model without tools is asked for a title or a summary.
    const call = body.tools?.length ? calls[protocol.answered(body)] : undefined
    // The conversation itself tells the turn, as the server counts nothing: with two calls, a
    // request without tool results picks `calls[0]`, one result picks `calls[1]`, and two find
    // nothing, so the answer is 'Done.'. A request that is sent again gets the same call again.
    const events = call ? protocol.call(call, body) : protocol.say('Done.', body)
    // Only the unstreamed address matches, since in `:streamGenerateContent` the colon stands
    // before `stream`. `gemini.part` makes a single event, so the first one is the whole answer.
    if (/:generateContent/.test(request.url)) return response.end(JSON.stringify(events[0]))
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    for (const event of events) {
      if (event.type) response.write(`event: ${event.type}\n`)
      // The closing `[DONE]` of `chat` is a string and must go out without the quotes that JSON
      // would add.
      response.write(`data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`)
    }
    response.end()
  })
  // Port 0 lets the system pick a free one, and `address()` knows it only once the server listens.
  await new Promise(listening => server.listen(0, '127.0.0.1', listening))
  const stop = () => {
    // `close` alone waits for requests that are still being answered, and an agent that holds on
    // to one would keep this process alive.
    server.closeAllConnections()
    server.close()
  }
  return { asked, port: server.address().port, stop }
}

const USAGE = { input_tokens: 1, output_tokens: 1 }

const anthropic = {
  path: /\/v1\/messages(\?|$)/,
  // Content may be plain text instead of a list: `flatMap` keeps a string whole, and as it has no
  // `type` it is not counted.
  answered: body => body.messages.flatMap(({ content }) => content).filter(({ type }) => type === 'tool_result').length,
  call: ({ tool, input }, body) =>
    anthropic.message(body, 'tool_use', { type: 'tool_use', id: `toolu_${Date.now()}`, name: tool, input: {} }, [
      { type: 'input_json_delta', partial_json: JSON.stringify(input) },
    ]),
  say: (text, body) => anthropic.message(body, 'end_turn', { type: 'text', text: '' }, [{ type: 'text_delta', text }]),
  message: ({ model }, stop_reason, content_block, deltas) => [
    {
      type: 'message_start',
      message: { id: `msg_${Date.now()}`, type: 'message', role: 'assistant', model, content: [], usage: USAGE },
    },
    { type: 'content_block_start', index: 0, content_block },
    ...deltas.map(delta => ({ type: 'content_block_delta', index: 0, delta })),
    { type: 'content_block_stop', index: 0 },
    { type: 'message_delta', delta: { stop_reason, stop_sequence: null }, usage: USAGE },
    { type: 'message_stop' },
  ],
}

const responses = {
  path: /\/responses$/,
  // Matches the results of both kinds of call made below, `function_call_output` and
  // `custom_tool_call_output`.
  answered: body => body.input.filter(({ type }) => /call_output$/.test(type)).length,
  // Text as input makes a custom tool call, which carries it as it is; anything else becomes a
  // function call with JSON text as its arguments.
  call: ({ tool, input }) => {
    const call = { id: `c_${Date.now()}`, call_id: `call_${Date.now()}`, name: tool, status: 'completed' }
    return responses.item(
      typeof input === 'string'
        ? { type: 'custom_tool_call', ...call, input }
        : { type: 'function_call', ...call, arguments: JSON.stringify(input) },
    )
  },
  say: text =>
    responses.item({
      type: 'message',
      id: `m_${Date.now()}`,
      role: 'assistant',
      content: [{ type: 'output_text', text, annotations: [] }],
    }),
  item: item => {
    const response = { id: `r_${Date.now()}`, output: [item], usage: { ...USAGE, total_tokens: 2 } }
    return [
      { type: 'response.created', response: { id: response.id } },
      { type: 'response.output_item.done', output_index: 0, item },
      { type: 'response.completed', response },
    ]
  },
}

const chat = {
  path: /\/chat\/completions$/,
  answered: body => body.messages.filter(({ role }) => role === 'tool').length,
  call: ({ tool: name, input }) => {
    const call =
      typeof input === 'string'
        ? { type: 'custom', custom: { name, input } }
        : { type: 'function', function: { name, arguments: JSON.stringify(input) } }
    return chat.chunks('tool_calls', { tool_calls: [{ index: 0, id: `call_${Date.now()}`, ...call }] })
  },
  say: content => chat.chunks('stop', { content }),
  // The finish reason comes in a chunk of its own after the content. `choice` is spread last so
  // that its reason replaces the null.
  chunks: (finish_reason, delta) => {
    const chunk = choice => ({
      id: 'chat',
      object: 'chat.completion.chunk',
      created: 0,
      model: 'trial',
      choices: [{ index: 0, finish_reason: null, ...choice }],
    })
    return [chunk({ delta: { role: 'assistant', ...delta } }), chunk({ delta: {}, finish_reason }), '[DONE]']
  },
}

const gemini = {
  path: /:(streamGenerateContent|generateContent)/,
  answered: body => body.contents.flatMap(({ parts }) => parts).filter(part => part.functionResponse).length,
  call: ({ tool, input }) => gemini.part({ functionCall: { name: tool, args: input } }),
  say: text => gemini.part({ text }),
  part: part => [{ candidates: [{ content: { role: 'model', parts: [part] }, finishReason: 'STOP', index: 0 }] }],
}

const PROTOCOLS = [anthropic, responses, chat, gemini]

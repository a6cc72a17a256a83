@setlocal
@for %%N in (node.exe) do @set "QUARN_NODE=%%~$PATH:N"
@"%QUARN_NODE%" "%~dp0quarn" %*
